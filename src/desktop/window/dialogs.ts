import type { MainWindow } from './main-window.ts'
import { systemDialog } from './system-dialogs.ts'

export interface Question {
  title: string
  message: string
  /** Labels of the two buttons. */
  confirm: string
  cancel: string
}

export interface FileChoice {
  title: string
  /** Without points. */
  extensions: readonly string[]
  several?: boolean
}

/** Everything that the back end asks the user outside the page. Tests answer in the user's place. */
export interface Dialogs {
  /** Paths of the chosen files; none when cancelled. */
  openFiles(choice: FileChoice): Promise<string[]>
  /** Where to write a file; an empty one is there already. Undefined when cancelled. */
  saveFile(name: string): Promise<string | undefined>
  /** A folder, which the user may have made just now. Undefined when cancelled. */
  openFolder(title: string): Promise<string | undefined>
  /** True when the user confirms; closing the box is a no. */
  ask(question: Question): Promise<boolean>
  showError(title: string, message: string): Promise<void>
}

/**
 * Files are chosen in the browser's own dialogs, which belong to the window and have titles of their own; questions are
 * the page's. For the rest a helper of the system shows a dialog.
 */
export const userDialogs = (window: () => MainWindow): Dialogs => ({
  openFiles: choice => window().chooseFiles(choice.extensions, choice.several),
  saveFile: name => window().chooseTarget(name),
  openFolder: title => systemDialog({ kind: 'folder', title }),
  ask: question => window().ask(question),
  async showError(title, message) {
    console.error(`${title}：${message}`)
    await systemDialog({ kind: 'error', title, message })
  },
})
