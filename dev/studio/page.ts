// The studio's views with somebody who answers them, one by one: `?mascot`, `?storage`, `?personas`, `?wizard`.
import '../../test/page/in-page.ts'
import { startPage } from '../../src/page/kit/start.ts'
import { mountMascot } from '../../src/page/screens/studio/mascot.ts'
import { mountPersonas, type Persona } from '../../src/page/screens/studio/personas.ts'
import { mountStorage } from '../../src/page/screens/studio/storage-panel.ts'
import { mountWizard, type Shot } from '../../src/page/screens/studio/wizard.ts'
import { poses } from './poses.ts'

const voices = [
  { id: 'morning', name: '清晨女声' },
  { id: 'xiaoman', name: '小满的声音' },
]
const place = startPage('岚音工作室')
place.className = 'dialog-body'

const GB = 1024 ** 3
const PERSONAS: Persona[] = [
  {
    id: 'shop',
    name: '花店主理人',
    voice: 'xiaoman',
    position: '开了八年花店',
    audience: '刚开始养花的人',
    tone: '亲切',
  },
  { id: 'teacher', name: '花艺老师', direction: '一节课讲清一件事' },
]

const views: Record<string, () => unknown> = {
  mascot() {
    place.innerHTML = '<label class="field">邮箱<input></label><label class="field">密码<input type="password"></label>'
    const [email, password] = place.querySelectorAll('input')
    mountMascot(place, { email: email!, password: password!, sheet: poses() })
  },
  storage() {
    const record = { root: 'D:\\岚音口播', progress: { completed: 40, total: 120 } }
    const usage = { totalBytes: 12.4 * GB, materialBytes: 3 * GB, workBytes: 8.1 * GB, freeBytes: 210 * GB }
    mountStorage(place, {
      read: async () => record,
      open: async () => {},
      choose: async () => 'E:\\视频',
      migrate: root => new Promise(done => setTimeout(() => done({ root }), 3000)),
      usage: async () => usage,
    })
  },
  personas() {
    mountPersonas(place, {
      voices,
      personas: PERSONAS,
      generate: async () => ({ name: '园艺爱好者', position: '阳台种了三十盆花', tone: '像朋友聊天' }),
      save: async persona => [
        ...PERSONAS.filter(({ id }) => id !== persona.id),
        { ...persona, id: persona.id ?? 'new' },
      ],
      select: async () => {},
      create: () => {},
    })
  },
  wizard() {
    const shots: Shot[] = ['先剪根，再换水。', '避开阳光直射。', '三天换一次水。'].map((text, index) => ({
      text,
      assetId: index % 2 ? 'window' : 'trim',
    }))
    mountWizard(place, {
      voices,
      templates: [
        { id: 'tips', name: '三个技巧', group: '知识', visuals: '手部特写' },
        { id: 'story', name: '一天的故事', group: '记录' },
      ],
      assets: [
        { id: 'trim', name: '剪根.mp4', poster: 'media/trim.jpg' },
        { id: 'window', name: '窗边.mp4', poster: 'media/bouquet.jpg' },
      ],
      plan: async () => structuredClone(shots),
      save: async () => {},
      create: async () => {},
    })
  },
}
views[location.search.slice(1)]?.()
