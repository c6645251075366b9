/*
 * Checks how a worker's error is sorted into a code, and that its explanation survives being
 * wrapped.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { failure, localError } from './local-errors.ts'

test('what a worker reports becomes a reason and a way out', () => {
  const cases: [unknown, string, string?][] = [
    [new Error('CUDA out of memory: tried to allocate'), 'LOCAL_GPU_MEMORY'],
    [new Error('ENOENT: model.safetensors'), 'LOCAL_RESOURCE_MISSING'],
    [{ message: '素材不可用', code: 'LOCAL_TIMEOUT' }, 'LOCAL_TIMEOUT'],
    ['素材不可用', 'LOCAL_INPUT_INVALID'],
    ['素材不可用\nTraceback (most recent call last)', 'LOCAL_INFERENCE_FAILED'],
    ['exit code 1', 'LOCAL_START_FAILED', 'startup'],
    ['exit code 1', 'LOCAL_INFERENCE_FAILED'],
  ]
  // An undefined stage falls back to inference, so 'exit code 1' gets a different code than at
  // startup.
  for (const [error, code, stage] of cases) assert.equal(failure(error, stage).code, code, JSON.stringify(error))
  assert.equal(failure('素材不可用').reason, '素材不可用')
  const error = localError('素材不可用')
  // Wrapping twice must return the same object, not nest explanations.
  assert.equal(localError(error), error)
  assert.equal((error as Error).message, '素材不可用。请检查素材或创作设置后重试')
})
