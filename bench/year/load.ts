import type { ChildProcess } from 'node:child_process'
import { readFileSync } from 'node:fs'

/** What a process has worked, in milliseconds, and written, and what it holds, both in megabytes. Linux tells. */
export function load({ pid }: ChildProcess): { processor: number; written: number; memory: number } {
  const told = (name: string) => readFileSync(`/proc/${pid}/${name}`, 'utf8')
  const times = told('stat').split(') ')[1]!.split(' ')
  return {
    processor: (Number(times[11]) + Number(times[12])) * 10,
    written: Number(/^write_bytes: (\d+)/m.exec(told('io'))![1]) / 1e6,
    memory: Number(/^VmRSS:\s+(\d+)/m.exec(told('status'))![1]) / 1e3,
  }
}
