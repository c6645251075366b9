// What each kind of scene is, for all who plan, draw and subtitle it.

/** How the items of a scene are drawn: below each other, as two sides, below the first one, which is a figure, or below a claim. */
export type Drawing = 'rows' | 'sides' | 'figure' | 'claim'

interface SceneKind {
  means: string // as the language model is told
  drawn: Drawing
  numbered?: true // no other mark stands before a row: a tick would praise what may be a loss or a fraud
  flows?: true // each row leads to the next
}

export const sceneKinds = {
  presenter: { means: '只有人物，可以省略', drawn: 'rows' },
  process: { means: '有先后的步骤', drawn: 'rows', numbered: true, flows: true },
  features: { means: '功能或特点', drawn: 'rows' },
  comparison: { means: '真实存在的对比（两项，都写成“名称：内容”，例如“自己做：39元”）', drawn: 'sides' },
  price: { means: '价格与包含的内容（第一项是价格，其余是权益）', drawn: 'figure' },
  statement: { means: '核心观点（heading 就是最想让人记住的那句话，items 只作补充）', drawn: 'claim' },
  closing: { means: '品牌与行动号召', drawn: 'claim' },
  material: { means: '展示真实素材', drawn: 'rows' },
  network: { means: '真实的汇聚、分发或连接关系', drawn: 'rows' },
  timeline: { means: '有明确先后的阶段', drawn: 'rows', flows: true },
} satisfies Record<string, SceneKind>

/** A kind that a model named freely is a list. */
export const kindOf = (type: string): SceneKind =>
  Object.hasOwn(sceneKinds, type) ? sceneKinds[type as keyof typeof sceneKinds] : { means: type, drawn: 'rows' }
