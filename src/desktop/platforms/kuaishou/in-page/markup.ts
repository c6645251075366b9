/** Classes of the parts that these pages consist of. */
export const markup = {
  headerBar: 'header-bar',
  headerUser: 'header-user',
  userName: 'user-name',
  avatar: 'user-avatar',
  menuItem: 'menu-item',
  messageBox: 'message-box',
  loginElement: 'login-link',
  creatorCentre: 'creator-centre',
  headCard: 'head-card',
}
