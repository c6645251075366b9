import type { PublishingRecords, PublishingSnapshot } from '../../shared/publishing/snapshot.ts'

/** What is known of publishing once an answer has come, which may tell only what is new. */
export function withNews(known: PublishingSnapshot, told: PublishingSnapshot, projectId: string): PublishingSnapshot {
  const { news, ...answer } = told
  if (!news) return answer
  const { works, trash } = news.works ? answer : known
  const publishQueue = withRows(known.publishQueue, answer.publishQueue)
  return { ...answer, tasks: works, works, trash, publishQueue, publishing: ofProject(publishQueue, projectId) }
}

const withRows = (known: PublishingRecords, news: PublishingRecords): PublishingRecords => ({
  drafts: merged(known.drafts, news.drafts, ({ workId }) => workId),
  deliveries: merged(known.deliveries, news.deliveries, ({ id }) => id),
  generations: merged(known.generations, news.generations, ({ requestId }) => requestId),
})

/** A changed row keeps its place, a new one comes last. */
function merged<Row>(known: Row[] = [], news: Row[] = [], idOf: (row: Row) => string): Row[] {
  if (!news.length) return known
  const rows = new Map(known.map(row => [idOf(row), row]))
  for (const row of news) rows.set(idOf(row), row)
  return [...rows.values()]
}

function ofProject({ drafts, deliveries, generations = [] }: PublishingRecords, id: string): PublishingRecords {
  const isHere = (row: object) => 'projectId' in row && row.projectId === id
  const here = generations.filter(isHere)
  return {
    drafts: drafts.filter(isHere),
    deliveries: deliveries.filter(isHere),
    ...(here.length && { generations: here }),
  }
}
