/** What publishing shows: a running delivery, a cover, an account's picture; a work as it is, as it plays, as a picture. */
export type PublishingMedia =
  'publish-preview' | 'cover' | 'platform-avatar' | 'output' | 'output-preview' | 'output-thumbnail'

/** The address of one of them in the page. A new version makes the browser ask again. */
export const kestoMedia = (kind: PublishingMedia, id: string, version?: string | number): string =>
  `/kesto-media/${kind}/${encodeURIComponent(id)}${version === undefined ? '' : `?v=${encodeURIComponent(version)}`}`
