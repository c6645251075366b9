import { jsonReply, type ModelFamily, type ModelReply, type ModelRequest } from './family.ts'
import { meets } from './faults.ts'
import { languageModel } from './language/chat.ts'
import { musicModel } from './music.ts'
import { speechModel } from './speech.ts'
import { talkModel } from './talk.ts'

// The models behind the development services. Each computes a valid answer from what it is asked.

const families: ModelFamily[] = [languageModel, speechModel, talkModel, musicModel]

export async function answerModel(call: ModelRequest): Promise<ModelReply> {
  const family = families.find(({ matches }) => matches(call.path))
  if (!family) return jsonReply({ message: '演示服务没有这个模型' }, 404)
  const reply = await family.answer(call)
  if (call.method === 'GET') return reply
  if (meets('showsPage')) return { status: 200, body: Buffer.from('<html>Bad gateway</html>') }
  return meets('saysNothing') ? jsonReply({}) : reply
}
