import { kestoErrors } from '../shared/errors/error-texts.ts'
import { vocaretDesktopReady } from './frame/product-start.ts'
import { kesto } from './host/adapter.ts'
import { vocaretLive } from './host/live.ts'
import { kestoColorValues } from './kit/color-values.ts'
import { kestoConfirm } from './kit/confirm.ts'
import { kestoIcons } from './kit/icon-runtime.ts'
import { kestoPreviewControls } from './kit/preview-controls.ts'
import { enhanceUI } from './kit/ui.ts'
import { kestoUI } from './kit/ui-components.ts'
import { kestoVoicePlayer } from './kit/voice-player.ts'
import { vocaretCreator } from './screens/creator/creator.ts'
import { vocaretCreations } from './screens/creator/making/records.ts'
import { vocaretSubtitleEditor } from './screens/creator/subtitles/subtitle-editor.ts'
import { kestoProjectMemory } from './state/project-memory.ts'
import { vocaretLocal } from './state/store.ts'

/** What can be reached from outside the page's own modules, by tests and from the console. Nothing else is put there. */
const globals = {
  enhanceUI,
  kesto,
  kestoColorValues,
  kestoConfirm,
  kestoErrors,
  kestoIcons,
  kestoPreviewControls,
  kestoProjectMemory,
  kestoUI,
  kestoVoicePlayer,
  vocaretCreations,
  vocaretCreator,
  vocaretLive,
  vocaretLocal,
  vocaretSubtitleEditor,
  get vocaretDesktopReady() {
    return vocaretDesktopReady
  },
}

declare global {
  interface Window extends Readonly<typeof globals> {}
}

export const publish = () => Object.defineProperties(window, Object.getOwnPropertyDescriptors(globals))
