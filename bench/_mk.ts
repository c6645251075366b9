import { captioned, designed, withArtwork, writeFolder } from './_prof.ts'
import { rmSync } from 'node:fs'
rmSync('/tmp/prof', { recursive: true, force: true }); (await import('node:fs')).mkdirSync('/tmp/prof')
writeFolder('/tmp/prof/talk', captioned(60))
writeFolder('/tmp/prof/designed', designed(60))
writeFolder('/tmp/prof/art', withArtwork(designed(60)))
