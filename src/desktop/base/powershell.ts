/** Some companies forbid it; Windows keeps secrets and shows its dialogs through nothing else that we could call. */
export const POWERSHELL_BLOCKED = 'Windows PowerShell 无法运行，可能被安全策略禁止；请联系管理员允许后重试'
