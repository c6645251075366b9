import { shell } from '../../../state/shell-state.ts'
import { choose } from '../draft.ts'
import { session } from '../session.ts'
import { creator } from '../state.ts'
import { newCreation } from './opening.ts'

/** Puts music under the open creation; when there is none, or it is being made, under a new one. */
export async function useMusic(id: string): Promise<void> {
  if (creator.showList || session().busy) await newCreation()
  if (creator.showList) return // there is no project, or the page isn't ready
  shell.route = 'ai'
  choose({ music: id }, 'packaging')
}
