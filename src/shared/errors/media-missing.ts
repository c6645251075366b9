/** Marks the failed start whose reason the user can mend: the page shows it as it is. */
export const MEDIA_MISSING = 'MEDIA_MISSING'
