import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { POWERSHELL_BLOCKED } from '../base/powershell.ts'

// Dialogs that a browser doesn't have, shown by a helper that the system brings along. Each command ends well and
// prints the answer when the user confirms.

export type SystemDialog = { kind: 'folder'; title: string } | { kind: 'error'; title: string; message: string }

type Command = [program: string, ...args: string[]]

/** What the user chose, as text; undefined when cancelled. */
export async function systemDialog(dialog: SystemDialog): Promise<string | undefined> {
  const [program, ...args] = dialogCommand(process.platform, dialog)
  if (program === 'sh') args.push(...(await inFrontOfWindow()))
  try {
    const { stdout } = await promisify(execFile)(program, args, { windowsHide: true })
    return stdout.replace(/\r?\n$/, '')
  } catch (error) {
    const { code } = error as { code?: number | string }
    if (process.platform === 'win32' && code !== CANCELED) throw new Error(POWERSHELL_BLOCKED, { cause: error })
    if (code === MISSING) throw new Error('请先安装 zenity 后重试', { cause: error })
    return undefined
  }
}

/** Without its parent a dialog can open behind the window from which it was called. */
async function inFrontOfWindow(): Promise<string[]> {
  const asked = promisify(execFile)('xprop', ['-root', '_NET_ACTIVE_WINDOW']).catch(() => ({ stdout: '' }))
  const [id] = (await asked).stdout.match(/0x[0-9a-f]+/) ?? []
  return id ? ['--modal', `--attach=${Number(id)}`] : []
}

export function dialogCommand(platform: NodeJS.Platform, dialog: SystemDialog): Command {
  if (platform === 'win32') return powershell(dialog)
  return platform === 'darwin' ? osascript(dialog) : shell(dialog)
}

const MISSING = 127

// Desktops bring one or the other. Where there is neither, an error is a text, in whatever shows texts there.
const PROGRAMS = {
  folder: `has zenity && exec zenity --file-selection --directory --filename="$HOME/" --title="$title" "$@"
    has kdialog && exec kdialog --title "$title" --getexistingdirectory "$HOME"`,
  error: `has zenity && exec zenity --error --title="$title" --no-markup --text="$message" "$@"
    has kdialog && exec kdialog --title "$title" --error "$message"
    file=$(mktemp --suffix=.txt) && printf '%s\\n\\n%s\\n' "$title" "$message" >"$file" && exec xdg-open "$file"`,
}

function shell(dialog: SystemDialog): Command {
  const script = `has() { command -v "$1" >/dev/null; }
    title=$1 message=$2; shift 2
    ${PROGRAMS[dialog.kind]}
    exit ${MISSING}`
  return ['sh', '-c', script, 'sh', dialog.title, 'message' in dialog ? dialog.message : '']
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
  return script('display alert (item 1 of argv) message (item 2 of argv) as critical', dialog.title, dialog.message)
}

// A hidden process hides its first window, too: that is the empty one, which also keeps the dialog in front.
const CANCELED = 13 // PowerShell itself ends with 1 when it may not do something
const FORMS = {
  folder: `$dialog = New-Object Windows.Forms.FolderBrowserDialog -Property @{ Description = $title }
    if ($dialog.ShowDialog($front) -ne 'OK') { exit ${CANCELED} }
    [Console]::Out.Write($dialog.SelectedPath)`,
  error: `[Windows.Forms.MessageBox]::Show($front, $message, $title, 'OK', 'Error')`,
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
