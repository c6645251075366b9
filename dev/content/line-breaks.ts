import { readFileSync, writeFileSync } from 'node:fs'
import { wordsOf } from '../../src/shared/video/dictionary.ts'
import { traitsOf } from '../../src/shared/video/line-breaks.ts'

// Learns from line-breaks.txt what makes a good end of a line. Each of its lines is a text as videos have them, with a |
// wherever a good designer would end a line if there has to be one. make.ts runs this after it has made the words; with
// --check it only says whether that is due.

const PASSES = 4
const PACE = 0.3
const DECAY = 0.001 // what keeps rare traits from weighing much
const LEAST = 0.25 // lighter traits aren't kept

interface Place {
  traits: string[]
  isGood: boolean
}

const lengthOf = (text: string) => text.replace(/\s/g, '').length

/** All places between the words of an example. */
function placesOf(example: string): Place[] {
  const good = new Set<number>()
  let at = 0
  for (const part of example.split('|')) good.add((at += lengthOf(part)))
  const words = wordsOf(example.replaceAll('|', '')).filter(word => word.trim())
  const traits = traitsOf(words.map(word => word.trim()))
  at = 0
  return words.slice(0, -1).map((word, n) => ({ traits: traits[n]!, isGood: good.has((at += lengthOf(word))) }))
}

/** The weight of each trait, by logistic regression with a pace of its own for each. */
function learn(examples: string[]): Map<string, number> {
  const places = examples.flatMap(placesOf)
  const weights = new Map<string, number>()
  const moved = new Map<string, number>()
  const mean = new Map<string, number>() // over all passes: steadier than what the last one ended with
  for (let pass = 0; pass < PASSES; pass++) {
    // A stride that shares no factor with their number visits all, neighbours far apart, and the same way each time.
    for (let i = 0, at = 0; i < places.length; i++, at = (at + 7919) % places.length) {
      const { traits, isGood } = places[at]!
      const sum = traits.reduce((sum, trait) => sum + (weights.get(trait) ?? 0), 0)
      const miss = 1 / (1 + Math.exp(-sum)) - Number(isGood)
      for (const trait of traits) {
        const weight = weights.get(trait) ?? 0
        const slope = miss + DECAY * weight
        const all = (moved.get(trait) ?? 0.1) + slope ** 2
        moved.set(trait, all)
        weights.set(trait, weight - (PACE * slope) / Math.sqrt(all))
      }
    }
    for (const [trait, weight] of weights) mean.set(trait, (mean.get(trait) ?? 0) + weight / PASSES)
  }
  return mean
}

/** Traits by their weights, those of one weight on a line. */
function written(weights: Map<string, number>): string {
  const byWeight = new Map<string, string[]>()
  for (const [trait, weight] of [...weights].sort(([a], [b]) => (a < b ? -1 : 1)))
    if (Math.abs(weight) >= LEAST) byWeight.set(weight.toFixed(1), [...(byWeight.get(weight.toFixed(1)) ?? []), trait])
  return [...byWeight].map(([weight, traits]) => [weight, ...traits].join(' ')).join('\n')
}

const beside = (file: string) => new URL(file, import.meta.url)
const examples = readFileSync(beside('line-breaks.txt'), 'utf8').trim().split('\n')
const file = beside('../../src/shared/video/line-breaks.json')
const learned = `${JSON.stringify(written(learn(examples)))}\n`
if (!process.argv.includes('--check')) writeFileSync(file, learned)
else if (readFileSync(file, 'utf8') !== learned) {
  console.error('line-breaks.json is older than what it is learned from: npx tsx dev/content/line-breaks.ts')
  process.exit(1)
}
