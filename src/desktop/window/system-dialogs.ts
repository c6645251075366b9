import { execFile } from 'node:child_process'
import { homedir } from 'node:os'
import { promisify } from 'node:util'
import { POWERSHELL_BLOCKED } from '../base/powershell.ts'

// Dialogs that a browser doesn't have, shown by a helper that every system brings along. Each command ends well and
// prints the answer when the user confirms.

export interface Question {
  title: string
  message: string
  /** Labels of the two buttons. */
  confirm: string
  cancel: string
}

export type SystemDialog =
  | { kind: 'folder'; title: string }
  | { kind: 'error'; title: string; message: string }
  | ({ kind: 'question' } & Question)

type Command = [program: string, ...args: string[]]

/** What the user chose, as text; undefined when cancelled. */
export async function systemDialog(dialog: SystemDialog): Promise<string | undefined> {
  const [program, ...args] = dialogCommand(process.platform, dialog)
  try {
    const { stdout } = await promisify(execFile)(program, args, { windowsHide: true })
    return stdout.replace(/\r?\n$/, '')
  } catch (error) {
    const { code } = error as { code?: number | string }
    if (process.platform === 'win32' && code !== CANCELED) throw new Error(POWERSHELL_BLOCKED, { cause: error })
    if (code === 'ENOENT') throw new Error(`请先安装 ${program} 后重试`, { cause: error })
    return undefined
  }
}

export function dialogCommand(platform: NodeJS.Platform, dialog: SystemDialog): Command {
  if (platform === 'win32') return powershell(dialog)
  return platform === 'darwin' ? osascript(dialog) : zenity(dialog)
}

function zenity(dialog: SystemDialog): Command {
  const title = `--title=${dialog.title}`
  if (dialog.kind === 'folder') return ['zenity', '--file-selection', '--directory', `--filename=${homedir()}/`, title]
  const text = ['--no-markup', `--text=${dialog.message}`]
  if (dialog.kind === 'error') return ['zenity', '--error', title, ...text]
  return ['zenity', '--question', title, ...text, `--ok-label=${dialog.confirm}`, `--cancel-label=${dialog.cancel}`]
}

// Texts are arguments of the script, never part of it.
function osascript(dialog: SystemDialog): Command {
  const script = (line: string, ...args: string[]): Command => [
    'osascript',
    ...['on run argv', 'tell current application to activate', line, 'end run'].flatMap(part => ['-e', part]),
    ...args,
  ]
  if (dialog.kind === 'folder')
    return script('POSIX path of (choose folder with prompt (item 1 of argv))', dialog.title)
  if (dialog.kind === 'error')
    return script('display alert (item 1 of argv) message (item 2 of argv) as critical', dialog.title, dialog.message)
  return script(
    'display dialog (item 2 of argv) with title (item 1 of argv) buttons {item 4 of argv, item 3 of argv} ' +
      'default button 2 cancel button 1',
    dialog.title,
    dialog.message,
    dialog.confirm,
    dialog.cancel,
  )
}

// A hidden process hides its first window, too: that is the empty one, which also keeps the dialog in front.
// The system names the buttons of a question itself: "OK" and "Cancel" in its own language.
const CANCELED = 13 // PowerShell itself ends with 1 when it may not do something
const FORMS = {
  folder: `$dialog = New-Object Windows.Forms.FolderBrowserDialog -Property @{ Description = $title }
    if ($dialog.ShowDialog($front) -ne 'OK') { exit ${CANCELED} }
    [Console]::Out.Write($dialog.SelectedPath)`,
  error: `[Windows.Forms.MessageBox]::Show($front, $message, $title, 'OK', 'Error')`,
  question: `if ([Windows.Forms.MessageBox]::Show($front, $message, $title, 'OKCancel', 'Question') -ne 'OK') { exit ${CANCELED} }`,
}

function powershell(dialog: SystemDialog): Command {
  const text = (value: string) =>
    `[Text.Encoding]::UTF8.GetString([Convert]::FromBase64String('${Buffer.from(value).toString('base64')}'))`
  const script = `[Console]::OutputEncoding = [Text.Encoding]::UTF8
    Add-Type -AssemblyName System.Windows.Forms
    $front = New-Object Windows.Forms.Form -Property @{ TopMost = $true; ShowInTaskbar = $false; Opacity = 0 }
    $front.Show()
    $title = ${text(dialog.title)}
    $message = ${text('message' in dialog ? dialog.message : '')}
    ${FORMS[dialog.kind]}`
  const encoded = Buffer.from(script, 'utf16le').toString('base64')
  return ['powershell.exe', '-NoProfile', '-NonInteractive', '-STA', '-EncodedCommand', encoded]
}
