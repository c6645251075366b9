/*
 * Hands creatorRoute what is particular to posting on 哔哩哔哩 through its services: the checks of
 * draft and account, what the page shows and how a refusal is worded. Choices are refreshed before
 * checkedChoice compares the draft with them, so that an old list doesn't decide.
 */
import { platformMetadata } from '../../../shared/publishing/platforms.ts'
import { creatorRoute } from '../engine/creator-route.ts'
import { checkedChoice } from './choice.ts'
import { apiDraftIssues } from './draft.ts'
import { probe } from './page-calls.ts'
import { hasWords } from './text-step.ts'

/** An account that isn't a full member yet has posted as often today as it may. */
const DAILY_LIMIT = 21125

export const bilibiliServices = creatorRoute({
  label: platformMetadata.bilibili.name,
  uploadPage: '/york/videoup',
  draftIssues: apiDraftIssues,
  needsForm: ({ settings }) => settings.declaration === 'original',
  async checkAccount(run) {
    await run.refreshChoices()
    checkedChoice(run)
  },
  coverShape: () => 'landscape',
  async shown(run) {
    const state = await probe(run)
    // The media counts as shown only with exactly one file, a cover preview and a closed cover
    // editor.
    const { uploadReady, fileCount, cover } = state
    const media = uploadReady && fileCount === 1 && !!cover.preview && !cover.editor
    return { ...state, content: hasWords(state, run.delivery.draft), media }
  },
  refuses: ({ code }) =>
    code === DAILY_LIMIT
      ? {
          message: 'B站拒绝投稿：非正式会员每天最多投稿5个稿件；请完成B站转正，或次日再发布。当前稿件未提交成功。',
        }
      : undefined,
})
