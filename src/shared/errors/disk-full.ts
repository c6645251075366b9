/** How systems and programs say that a disk takes no more. */
export const isDiskFull = (text: string): boolean => /ENOSPC|EDQUOT|no space left/i.test(text)

export const DISK_FULL = '磁盘空间不足，请清理存储空间后重试'
