/** 75:00 after an hour and a quarter. */
export function clock(seconds: number): string {
  const whole = Number.isFinite(seconds) && seconds > 0 ? Math.floor(seconds) : 0
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`
}

export const seconds = (value?: number) => (value ?? 0).toFixed(2)

/** 1分5秒: a length as it is spoken, to the whole second. */
export function workDurationLabel(seconds: number | undefined): string {
  if (!Number.isFinite(seconds) || seconds! < 0) return '时长未知'
  const whole = Math.round(seconds!)
  const [hours, minutes] = [Math.floor(whole / 3600), Math.floor(whole / 60) % 60]
  return `${hours ? `${hours}小时` : ''}${hours || minutes ? `${minutes}分` : ''}${whole % 60}秒`
}

const UNITS = ['B', 'KB', 'MB', 'GB', 'TB']

export function formatWorkFileSize(bytes: unknown): string {
  if (!Number.isInteger(bytes) || (bytes as number) < 0) return '文件不可用'
  let value = bytes as number
  let unit = 0
  for (; value >= 1024 && unit < UNITS.length - 1; unit++) value /= 1024
  return `${Number(value.toFixed(2))} ${UNITS[unit]}`
}

const short = new Intl.DateTimeFormat('zh-CN', {
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
  hourCycle: 'h23',
})

/** 04/18 14:02 */
export const shortTime = (time: number): string => short.format(time)

/** 2025/4/18 14:02:11 */
export const fullTime = (time: number): string => new Date(time).toLocaleString('zh-CN')

const NAMED = 3

/** What a question is about, line by line: the first few by name, then how many there are where one line isn't enough. */
export function listed(names: string[], unit: string): string[] {
  const isLong = names.length > NAMED + 1
  const lines = names.slice(0, isLong ? NAMED : names.length).map(name => `· ${name}`)
  return isLong ? [...lines, `等 ${names.length} ${unit}`] : lines
}
