// Whom the work on branches tells: one listener for each kind of news, set at start-up.

import type { StageGitState } from './records'

type Listener<T> = (news: T) => unknown

let baseWork: Listener<string> = () => {}
let states: Listener<StageGitState> | null = null

/** Told the project's id after work that may have moved its base branch. */
export function onBaseWork(listener: Listener<string>): void {
  baseWork = listener
}

export function afterBaseWork(projectId: string): void {
  // The work itself is done, whatever the listener makes of it.
  new Promise(resolve => resolve(baseWork(projectId))).catch(() => {})
}

type Keeping = (folder: string, files: readonly string[]) => Promise<readonly string[]>

let keeping: Keeping = async () => []

/** Asked before files are committed as somebody has changed them by hand. Gives those that must wait. */
export function onKeeping(listener: Keeping): void {
  keeping = listener
}

export const mustWait: Keeping = (folder, files) => keeping(folder, files)

export function onState(listener: Listener<StageGitState>): void {
  states = listener
}

export const isListening = (): boolean => states !== null

export const pushState = (state: StageGitState): unknown => states?.(state)
