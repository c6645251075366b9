import { createImage, createVideo, suggest } from '../library/digital-people/create.ts'
import { owned } from '../library/digital-people/ownership.ts'
import { importReference } from '../library/digital-people/reference.ts'
import { resumeAvatar } from '../library/digital-people/resume.ts'
import { save } from '../library/digital-people/save.ts'
import { chosenFiles } from './chosen-files.ts'
import type { HostOperations } from './host-bridge.ts'
import type { Services } from './services.ts'

export const avatarOperations = ({ engine, dialogs }: Services) =>
  ({
    avatarSuggest: { gated: true, run: input => suggest(engine, input) },
    avatarReference: {
      async run(dropped) {
        const [picture] = await chosenFiles(dialogs, dropped, {
          title: '选择人物参考图片',
          extensions: ['png', 'jpg', 'jpeg', 'webp'],
          unusable: '无法读取参考图片，请重新拖入文件',
        })
        return picture ? importReference(engine, picture) : null
      },
    },
    avatarImage: { gated: true, run: input => createImage(engine, input) },
    avatarVideo: { gated: true, run: input => createVideo(engine, input) },
    avatarSave: { run: request => save(engine, request) },
    avatarResume: {
      async run(id) {
        owned(engine, id)
        resumeAvatar(engine, id).catch(() => {}) // stands on the task
        return true
      },
    },
  }) satisfies Partial<HostOperations>
