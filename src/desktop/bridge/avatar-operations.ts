import type { AvatarImageInput, AvatarProfileInput, AvatarVideoInput } from '../../shared/library/avatar.ts'
import { createImage, createVideo, suggest } from '../library/digital-people/create.ts'
import { owned } from '../library/digital-people/ownership.ts'
import { importReference } from '../library/digital-people/reference.ts'
import { resume } from '../library/digital-people/resume.ts'
import { type SaveRequest, save } from '../library/digital-people/save.ts'
import { chosenFiles } from './chosen-files.ts'
import type { HostOperations } from './host-bridge.ts'
import type { Services } from './services.ts'

export const avatarOperations = ({ engine, dialogs }: Services) =>
  ({
    'avatar-suggest': { gated: true, run: (input: AvatarProfileInput) => suggest(engine, input) },
    'avatar-reference': {
      async run(dropped?: string) {
        const [picture] = await chosenFiles(dialogs, dropped, {
          title: '选择人物参考图片',
          extensions: ['png', 'jpg', 'jpeg', 'webp'],
          unusable: '无法读取参考图片，请重新拖入文件',
        })
        return picture ? importReference(engine, picture) : null
      },
    },
    'avatar-image': { gated: true, run: (input: Partial<AvatarImageInput>) => createImage(engine, input) },
    'avatar-video': { gated: true, run: (input: Partial<AvatarVideoInput>) => createVideo(engine, input) },
    'avatar-save': { run: (request: SaveRequest) => save(engine, request) },
    'avatar-resume': {
      async run(id: string) {
        owned(engine, id)
        resume(engine, id).catch(() => {}) // stands on the task
        return true
      },
    },
  }) satisfies Partial<HostOperations>
