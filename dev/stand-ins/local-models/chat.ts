import { type Tensor, writeGguf } from './gguf.ts'

// A language model that was calculated, not trained: after every piece of its one answer it expects the next. The
// engine doesn't know the difference, so its template, tokenizer, sampling and grammar all do their real work.

export const ANSWER =
  '大家好，今天说说怎么让鲜花多开几天。第一，斜着剪掉两厘米花茎。第二，每天换一次清水。第三，别放在阳光和水果旁边。'

const OPEN = '{"text":"'
const CLOSE = '"}'

const TEMPLATE =
  '{% for message in messages %}<|im_start|>{{ message.role }}\n{{ message.content }}<|im_end|>\n{% endfor %}' +
  '{% if add_generation_prompt %}<|im_start|>assistant\n{% if enable_thinking is defined and not enable_thinking %}' +
  '<think>\n\n</think>\n\n{% endif %}{% endif %}'

const [NORMAL, UNKNOWN, CONTROL, BYTE] = [1, 2, 3, 6]
const [WIDTH, HEADS] = [64, 2]

export function makeChatModel(file: string): void {
  const pieces = ANSWER.match(/[^，。]+[，。]/g)!
  const tokens: [text: string, kind: number][] = [
    ['<unk>', UNKNOWN],
    ['<|im_start|>', CONTROL],
    ['<|im_end|>', CONTROL],
    ...Array.from({ length: 256 }, (_, byte): [string, number] => [
      `<0x${byte.toString(16).toUpperCase().padStart(2, '0')}>`,
      BYTE,
    ]),
    ...[OPEN, ...pieces, CLOSE].map((piece): [string, number] => [piece, NORMAL]),
  ]
  const known = tokens.length

  // Every piece has a direction of its own in the model's space, all other tokens share the first.
  const [end, open] = [2, 3 + 256]
  const [first, close] = [open + 1, known - 1]
  const direction = (token: number) => (token < open ? 0 : token - open + 1)
  const pointing = (direction: number, length = 1) => {
    const row = new Float32Array(WIDTH)
    row[direction] = length
    return row
  }
  const next = new Map<number, Float32Array>()
  const expect = (after: number, token: number, certainty: number) => {
    const row = next.get(token) ?? new Float32Array(WIDTH)
    row[direction(after)]! += certainty * (32 / Math.sqrt(WIDTH))
    next.set(token, row)
  }
  // What is expected less is said where a form is asked for that doesn't allow the other.
  expect(0, first, 3)
  expect(0, open, 2)
  expect(open, first, 3)
  for (let token = first; token < close - 1; token++) expect(token, token + 1, 3)
  expect(close - 1, end, 3)
  expect(close - 1, close, 2)
  expect(close, end, 3)

  const ones = new Map([[0, new Float32Array(WIDTH).fill(1)]])
  writeGguf(
    file,
    {
      'general.architecture': 'llama',
      'general.name': 'one answer',
      'llama.context_length': { u32: 32_768 },
      'llama.embedding_length': { u32: WIDTH },
      'llama.block_count': { u32: 1 },
      'llama.feed_forward_length': { u32: WIDTH },
      'llama.attention.head_count': { u32: HEADS },
      'llama.attention.head_count_kv': { u32: HEADS },
      'llama.attention.key_length': { u32: WIDTH / HEADS },
      'llama.attention.value_length': { u32: WIDTH / HEADS },
      'llama.attention.layer_norm_rms_epsilon': { f32: 1e-6 },
      'llama.rope.dimension_count': { u32: WIDTH / HEADS },
      'tokenizer.ggml.model': 'llama',
      'tokenizer.ggml.tokens': tokens.map(([text]) => text),
      'tokenizer.ggml.scores': { f32s: tokens.map(() => 0) },
      'tokenizer.ggml.token_type': { i32s: tokens.map(([, kind]) => kind) },
      'tokenizer.ggml.bos_token_id': { u32: 1 },
      'tokenizer.ggml.eos_token_id': { u32: end },
      'tokenizer.ggml.unknown_token_id': { u32: 0 },
      'tokenizer.ggml.add_bos_token': false,
      'tokenizer.ggml.add_space_prefix': false,
      'tokenizer.chat_template': TEMPLATE,
    },
    [
      {
        name: 'token_embd.weight',
        shape: [WIDTH, tokens.length],
        rows: new Map(Array.from({ length: known }, (_, token) => [token, pointing(direction(token))])),
      },
      { name: 'output_norm.weight', shape: [WIDTH], rows: ones },
      { name: 'output.weight', shape: [WIDTH, tokens.length], rows: next },
      ...['attn_q', 'attn_k', 'attn_v', 'attn_output', 'ffn_gate', 'ffn_up', 'ffn_down'].map(
        (name): Tensor => ({ name: `blk.0.${name}.weight`, shape: [WIDTH, WIDTH] }),
      ),
      ...['attn_norm', 'ffn_norm'].map(
        (name): Tensor => ({ name: `blk.0.${name}.weight`, shape: [WIDTH], rows: ones }),
      ),
    ],
  )
}
