/*
 * Turns a fixed table of presenters into films and one manifest. For each row the film is made
 * first, the finished file is then described, and the row's texts are joined with the result into
 * one entry. The entries gather in memory and are written once, after the last film, so an error
 * on the way ends the run before the manifest is written.
 */
import { FACE_METHOD } from '../../src/shared/face/method.ts'
import type { FaceDetection, PresenterEntry, PresenterManifest } from '../../src/shared/library/catalog.ts'
import { describe, emptyFolder, inResources, writeJson } from './files.ts'
import type { PresenterId } from './presenters/drawing/presenter.ts'
import { listen } from './presenters/film/talk.ts'
import type { VoiceId } from './presenters/voice/voices.ts'

/** Raise it when a presenter changes: installed copies then import them anew. */
const VERSION = 1

/** One face was found in each of 20 frames; the confidence is the highest of them. */
const found = (confidence: number): FaceDetection => ({
  method: FACE_METHOD,
  samples: 20,
  hits: 20,
  confidence,
  verifiedAt: Date.UTC(2026, 11, 30),
})

/**
 * A row keeps the analysis fields flat beside the name; the status is left out because
 * makePresenters adds it.
 */
type Row = Pick<PresenterEntry, 'name' | 'description' | 'detection'> &
  Omit<PresenterEntry['analysis'], 'status'> & { voiceId: VoiceId }

/**
 * Record makes the compiler ask for a row for every PresenterId. The order of the rows is also the
 * order in the manifest.
 */
const rows: Record<PresenterId, Row> = {
  ruoxi: {
    name: '若溪',
    voiceId: 'wenrou',
    description:
      '插画风格的年轻女性，深棕色齐肩直发，斜分刘海，眉眼清秀，面带浅笑。她身穿鼠尾草绿西装外套，内搭米白色针织衫，正面端坐，双肩放松，目光平视镜头。身后是米色墙面与晨光，木架上摆着陶瓶和绿枝，整体明亮柔和，给人亲切可信的感觉。',
    clothing: '鼠尾草绿西装外套，米白色圆领针织衫',
    scene: '晨光中的米色房间，木架上有陶瓶和绿枝',
    suitableContent: ['生活方式分享', '好物推荐', '咖啡与美食', '亲子与情感话题'],
    detection: found(0.91),
  },
  jingxing: {
    name: '景行',
    voiceId: 'yangguang',
    description:
      '插画风格的青年男性，黑色短发利落，浓眉，神情专注自信。他身穿深蓝色工装衬衫，敞开露出白色圆领内搭，正面半身入镜，姿态挺拔自然。身后是墨绿色墙面，暖色台灯照亮一角，书架上排着书籍，画面沉静而有质感，适合条理清晰的讲解。',
    clothing: '深蓝色工装衬衫，白色圆领内搭',
    scene: '墨绿色墙面的书房，暖色台灯与书架',
    suitableContent: ['数码与科技', '职场经验', '运动与旅行', '知识讲解'],
    detection: found(0.86),
  },
  wenqing: {
    name: '文清',
    voiceId: 'zhixing',
    description:
      '插画风格的中年女性，深棕色短发间有几缕银丝，戴细圆框眼镜，笑容温和从容。她身穿砖红色翻领衬衫，佩戴细金项链，正面端坐，目光亲切。身后是暖杏色墙面和拱形壁龛，里面放着书籍与果盘，纸灯柔光洒落，画面温暖知性，让人愿意静心聆听。',
    clothing: '砖红色翻领衬衫，细金项链，圆框眼镜',
    scene: '暖杏色房间，拱形壁龛里有书籍与果盘',
    suitableContent: ['读书与教育', '家庭理财', '心理与成长', '健康生活'],
    detection: found(0.83),
  },
  songnian: {
    name: '松年',
    voiceId: 'changzhe',
    description:
      '插画风格的年长男性，银白色头发整齐后梳，蓄着修剪得当的白胡须，神态慈祥稳重。他身穿深灰色针织开衫，内搭白色衬衫，正面端坐，目光温和。身后是浅米色墙面，木格窗外竹影摇曳，茶架上摆着茶壶与瓷罐，画面古朴安静，富有生活阅历感。',
    clothing: '深灰色针织开衫，白色衬衫',
    scene: '木格窗外有竹影的茶室，茶架上摆着茶具',
    suitableContent: ['茶与传统文化', '养生常识', '人生故事', '手工艺介绍'],
    detection: found(0.92),
  },
}

/** Films every presenter as a silent loop. */
export async function makePresenters(): Promise<void> {
  emptyFolder('characters')
  const characters: PresenterEntry[] = []
  for (const [id, row] of Object.entries(rows) as [PresenterId, Row][]) {
    const file = inResources('characters', `${id}.mp4`)
    // The film must be complete before `describe` looks at it, hence the await.
    await listen(id, file)
    // What remains in `seen` is clothing, scene and suitableContent; a field added to Row and not
    // named here lands in `analysis` by itself.
    const { name, voiceId, description, detection, ...seen } = row
    const made = describe(file)
    // The id is cut from the hash of the film, so a film with other bytes gets another id, even
    // for the same presenter.
    characters.push({
      id: `person-${made.sha256.slice(0, 20)}`,
      ...made,
      name,
      voiceId,
      description,
      analysis: { status: 'succeeded', ...seen },
      detection,
    })
  }
  writeJson({ version: VERSION, characters } satisfies PresenterManifest, 'characters', 'manifest.json')
}
