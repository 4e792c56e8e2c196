// Whom the work on branches tells: one listener for each kind of news, set at start-up.

import type { StageGitState } from './records'

type Listener<T> = (news: T) => unknown

let baseWorkListener: Listener<string> = () => {}
let stateListener: Listener<StageGitState> | null = null

/** Told the project's id after work that may have moved its base branch. */
export function onBaseWork(listener: Listener<string>): void {
  baseWorkListener = listener
}

export function afterBaseWork(projectId: string): void {
  // The work itself is done, whatever the listener makes of it.
  new Promise(resolve => resolve(baseWorkListener(projectId))).catch(() => {})
}

type KeepingListener = (folder: string, files: readonly string[]) => Promise<readonly string[]>

let keepingListener: KeepingListener = async () => []

/** Asked before files are committed as somebody has changed them by hand. Gives those that must wait. */
export function onKeeping(listener: KeepingListener): void {
  keepingListener = listener
}

export const filesThatMustWait: KeepingListener = (folder, files) => keepingListener(folder, files)

export function onState(listener: Listener<StageGitState>): void {
  stateListener = listener
}

export const isListening = (): boolean => stateListener !== null

export const pushState = (state: StageGitState): unknown => stateListener?.(state)
