// For the measurements of the stages: a stage as its screen has it, and a pipeline service that is far away.

import { setTimeout as wait } from 'node:timers/promises'
import type { FakeShell, FakeWindow } from '../main/core/for-tests/fake-shell'
import type { Result } from '../main/core/result'
import { must } from '../main/session/for-tests'
import { isIdle } from '../main/stages/common/work'

/** How long each request to the pipeline service takes longer than it would, in milliseconds. */
let requestDelayMs = 0
const fetchAtOnce = globalThis.fetch
globalThis.fetch = async (...request) => {
  if (requestDelayMs) await wait(requestDelayMs)
  return fetchAtOnce(...request)
}

/** As if the pipeline service were so far away. 0 brings it back. */
export function delayRequests(ms: number): void {
  requestDelayMs = ms
}

export interface StageScreen<View> {
  window: FakeWindow
  /** What the window was sent last; undefined before the first time. */
  shownView: () => View | undefined
  /** Asks the main process for something, as a click does: `ask('start')`. */
  ask: (operation: string, ...more: unknown[]) => Promise<View>
  waitUntilIdle: () => Promise<unknown>
}

interface Stage {
  /** What the names of its operations begin with: "stage07". */
  area: string
  projectId: string
  store: { recordOf(projectId: string): Promise<Result<Parameters<typeof isIdle>[0]>> }
  longestWorkMs: number
}

export function openScreen<View>(
  shell: FakeShell,
  { area, projectId, store, longestWorkMs }: Stage,
): StageScreen<View> {
  const window = shell.windows.create()
  return {
    window,
    shownView: () => window.pushed.at(-1)?.[1] as View | undefined,
    ask: async (operation, ...more) =>
      must((await shell.ask(`${area}:${operation}`, projectId, ...more)) as Result<View>),
    waitUntilIdle: async () => isIdle(must(await store.recordOf(projectId)), longestWorkMs),
  }
}
