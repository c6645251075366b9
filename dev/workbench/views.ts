// Views of the earlier workbench that none of its pages shows, one below the other.
import { html, render } from 'lit-html'
import { initial } from '../../src/earlier/workbench/draft.ts'
import { segment } from '../../src/earlier/workbench/kit.ts'
import { migratePreparation, readiness } from '../../src/earlier/workbench/production/preparation.ts'
import { firstAccounts } from '../../src/earlier/workbench/publishing/account-list.ts'
import { installCustomSelects } from '../../src/earlier/workbench/select.ts'
import { accountsView } from '../../src/earlier/workbench/views/accounts-view.ts'
import { editorView } from '../../src/earlier/workbench/views/editor-view.ts'
import { preparationView } from '../../src/earlier/workbench/views/preparation-view.ts'
import { startPage } from '../../src/page/kit/start.ts'

const { draft: stored, person } = migratePreparation({ ...initial, musicEnabled: true })
const draft = { ...initial, ...stored }
const ready = readiness(person, draft)
const tabs = ['people', 'voices', 'assets'] as const
const views = [
  ...tabs.map(tab => preparationView({ person, draft, ready, tab, media: {} })),
  ...['content', 'speech', 'subtitles'].map(editorTab =>
    editorView({
      draft,
      editorTab,
      modes: (key, choices) => segment('', draft[key], choices, value => ({ set: key, value })),
      preview: title => html`<h2>${title}</h2>`,
    }),
  ),
  accountsView(firstAccounts()),
]
const place = startPage('早期工作台的其他视图')
render(
  views.map(view => html`<section class="ui-page">${view}</section>`),
  place,
)
installCustomSelects()
