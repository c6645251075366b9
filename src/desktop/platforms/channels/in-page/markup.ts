/** Classes of the parts that these pages consist of. */
export const markup = {
  qrLogin: 'qr-login',
  chooser: 'channel-chooser',
  sideAccount: 'side-account',
  sideName: 'side-account-name',
  avatar: 'channel-avatar',
  card: 'channel-card',
  nickname: 'channel-nickname',
  channelId: 'channel-id',
  detail: 'channel-detail',
  number: 'channel-number',
}
