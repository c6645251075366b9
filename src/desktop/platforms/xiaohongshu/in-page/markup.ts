/** Classes of the parts that these pages consist of. */
export const markup = {
  userInfo: 'user-info',
  nameBox: 'name-box',
  avatar: 'user-avatar',
  card: 'personal-card',
  cardName: 'account-name',
  cardAccount: 'account-line',
  cardStatistics: 'statistics',
  number: 'numerical',
}
