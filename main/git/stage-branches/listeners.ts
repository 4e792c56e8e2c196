// Lets other parts of the application listen to the work on branches. There is one listener for each kind of news, set
// at start-up.

import type { StageGitState } from './records'

type Listener<T> = (news: T) => unknown

let baseWorkListener: Listener<string> = () => {}
let stateListener: Listener<StageGitState> | null = null

/** The listener gets the project's id after work that may have changed its base branch. */
export function onBaseWork(listener: Listener<string>): void {
  baseWorkListener = listener
}

export function afterBaseWork(projectId: string): void {
  // A failure of the listener is ignored: the work itself is done.
  new Promise(resolve => resolve(baseWorkListener(projectId))).catch(() => {})
}

type KeepingListener = (folder: string, files: readonly string[]) => Promise<readonly string[]>

let keepingListener: KeepingListener = async () => []

/**
 * The listener is asked before changes that were made by hand are committed. It gives the files that must not be
 * committed yet.
 */
export function onKeeping(listener: KeepingListener): void {
  keepingListener = listener
}

export const filesThatMustWait = (folder: string, files: readonly string[]): Promise<readonly string[]> =>
  keepingListener(folder, files)

/** The listener gets the state of a stage's branch after each change. */
export function onState(listener: Listener<StageGitState>): void {
  stateListener = listener
}

export const isListening = (): boolean => stateListener !== null

export const pushState = (state: StageGitState): unknown => stateListener?.(state)
