import { type ActionHandler, dispatch } from './frame/dispatch.ts'
import { keepChoices } from './frame/product.ts'
import { startProduct } from './frame/product-start.ts'
import { newProject, openManager, openProject, projectLosses, projectWork, redrawManager } from './frame/projects.ts'
import { failureTakers } from './frame/run.ts'
import { drawing, type Screen } from './frame/screens.ts'
import { shellAction, tickWorks } from './frame/works.ts'
import { $ } from './kit/html.ts'
import { hintSources } from './kit/tooltip.ts'
import { mountPreview, playBySpace } from './player/player.ts'
import { accountAction, enterAccount, renderAccount, startAccount } from './screens/account/account-page.ts'
import { keepChapter } from './screens/account/chapters.ts'
import { buttonHint } from './screens/account/credits/button-hints.ts'
import { takeShortage } from './screens/account/credits/short-of-credits.ts'
import { openRecharge } from './screens/account/recharge/checkout.ts'
import { openSupport } from './screens/account/support-contact.ts'
import { changeField, pressAction, typeScript } from './screens/creator/actions.ts'
import { creatorScreen, keepUp, prepareCreation, startCreator } from './screens/creator/creator.ts'
import { goesWithProject, workInProject } from './screens/library/goes-with-project.ts'
import { libraryAction, libraryScreen, startLibrary } from './screens/library/library.ts'
import { openLegal } from './screens/login/legal.ts'
import { renderAccountLogin, signIn, togglePassword } from './screens/login/login-page.ts'
import { openPasswordRecovery } from './screens/login/recovery.ts'
import { openRegistration } from './screens/login/registration.ts'
import { accountsScreen } from './screens/platforms/accounts-page.ts'
import { publishingAction } from './screens/publishing/actions.ts'
import { redrawDialogs } from './screens/publishing/dialogs.ts'
import { startDrafts } from './screens/publishing/drafts.ts'
import { queueScreen, startQueue } from './screens/publishing/queue/queue-page.ts'
import { keepScopes } from './screens/publishing/scope.ts'
import { startSync } from './screens/publishing/sync.ts'
import {
  keepResourcePack,
  openResourcePack,
  startResourcePack,
  takeMissingPack,
} from './screens/resource-pack/panel.ts'
import { binAction } from './screens/works/bin/bin.ts'
import { worksWithProject } from './screens/works/goes-with-project.ts'
import { worksScreen } from './screens/works/works-page.ts'
import { type Route, shell } from './state/shell-state.ts'

// Who draws what, who is asked first, and what runs when: the only module that knows every screen.

const loginAction: ActionHandler = async action => {
  if (action !== 'account-login') return false
  await signIn()
  return true
}

export function connect() {
  drawing.screens = {
    assets: libraryScreen,
    ai: creatorScreen,
    tasks: worksScreen,
    publishQueue: queueScreen,
    platforms: accountsScreen,
    account: {
      name: '账号与设置',
      everywhere: true,
      view: () => (shell.data.account.loggedIn ? renderAccount() : renderAccountLogin(shell.data.account)),
      enter: enterAccount,
    },
  } satisfies Record<Route, Screen>
  drawing.before = [keepScopes, keepChoices, prepareCreation]
  drawing.after = [redrawManager, keepUp, mountPreview, redrawDialogs, keepChapter, keepResourcePack]

  dispatch.direct = {
    'startup-retry': startProduct,
    projects: openManager,
    'account-recharge': openRecharge,
    'account-password-toggle': togglePassword,
    'account-register': openRegistration,
    'account-forgot-password': () => openPasswordRecovery($<HTMLInputElement>('#account-username')?.value),
  }
  dispatch.actions = [loginAction, accountAction, libraryAction, binAction, publishingAction, shellAction]
  dispatch.click = [
    openLegal,
    openSupport,
    openResourcePack,
    pressAction,
    target => !!target.closest('[data-vc="project-new"]') && newProject(),
  ]
  dispatch.input = [typeScript]
  dispatch.keydown = [playBySpace]
  dispatch.change = [
    changeField,
    tickWorks,
    target => target instanceof HTMLSelectElement && target.id === 'project' && openProject(target.value),
  ]

  startCreator()
  startLibrary()
  startDrafts()
  startSync()
  startQueue()
  startAccount()
  startResourcePack()
  projectLosses.push(worksWithProject, goesWithProject)
  projectWork.push(workInProject)
  failureTakers.push(takeShortage, takeMissingPack)
  hintSources.push(buttonHint)
}
