// Walks the scenarios of the validation once more, at the production address. The release is live by then, and stays so whatever
// comes of it.

import { plural } from '../../../../common/amounts'
import type { Env } from '../../../core/platform'
import type { Run } from '../../../session/records'
import { workNow } from '../../common/record'
import { STOPPED, start } from '../../common/work'
import { latestValidation, ValidationBrowser } from '../../validation'
import type { ScenarioResult } from '../../validation/records'
import { POST_VALIDATION, type Stage10Memory } from '../memory'
import { eventChunk } from '../record/log'
import type { PostValidation } from '../records'
import { store } from '../store'

interface ReleasedAt {
  /** "https://shop.example.com" */
  url: string
  env: Env
  runId: string
  deploymentId: string
}

const SHOWN_MS = 250
const TRIES = 2

/** Goes on by itself, until the next release ends it. */
export function validateRelease(record: Stage10Memory, released: ReleasedAt): void {
  const work = {
    ...workNow(`Validating ${released.url}…`),
    step: null,
    kind: 'deploy' as const,
    harmless: true as const,
  }
  const task = {
    run: ({ signal }: { signal: AbortSignal }) => walk(record, released, signal),
    async failed({ message, stopped }: { message: string; stopped: boolean }) {
      if (stopped) return
      const { passed = 0, total = 0 } = record.postValidation ?? {}
      const note = `Couldn’t run the scenarios on production: ${message}`
      record.postValidation = { status: 'failed', passed, total, note }
    },
  }
  start(store, record, work, task, POST_VALIDATION)
}

/** For whatever else gets live: its visitors would be taken for this release's. */
export function endValidation(record: Stage10Memory): void {
  const underWay = record.sideWork.get(POST_VALIDATION)
  if (!underWay) return
  underWay.controller.abort(STOPPED)
  record.postValidation = null
}

async function walk(record: Stage10Memory, released: ReleasedAt, signal: AbortSignal): Promise<void> {
  const show = (state: PostValidation, withinMs?: number) => {
    // The next release has its own by now.
    signal.throwIfAborted()
    record.postValidation = state
    store.emit(record, withinMs)
  }
  const latest = await latestValidation(record.project.id)
  if (!latest?.scenarios.length) {
    show({ status: 'skipped', passed: 0, total: 0, note: 'No validation scenarios to run.' })
    return
  }
  const scenarios = latest.scenarios.filter(({ key }) => !latest.signedIn.includes(key))
  const left = latest.scenarios.length - scenarios.length
  const leftNote = left ? `${plural(left, 'signed-in scenario')} not run on production.` : null
  const total = scenarios.length
  const failed = total
    ? await walkAll(scenarios, latest.locale, released, signal, passed =>
        show({ status: 'running', passed, total, note: null }, SHOWN_MS),
      )
    : []
  const passed = total - failed.length
  const notes = [failed.length ? `Failed on production: ${failed.join(', ')}` : null, leftNote].filter(
    Boolean,
  )
  const status = !total ? 'skipped' : failed.length ? 'failed' : 'passed'
  show({ status, passed, total, note: notes.join('. ') || null })
  const { runId, deploymentId } = released
  const run = record.runs.find(({ id }) => id === runId) ?? ({ id: runId } as Run)
  store.log(record, run, [eventChunk({ type: 'post-validation', deploymentId, passed, total, failed })])
}

/** Answers the keys of those that fail. */
async function walkAll(
  scenarios: readonly ScenarioResult[],
  locale: string | null,
  { url, env }: ReleasedAt,
  signal: AbortSignal,
  onPassed: (passed: number) => void,
): Promise<string[]> {
  const failed: string[] = []
  let passed = 0
  onPassed(passed)
  const browser = new ValidationBrowser({ base: url, env, signal, line: () => {} })
  try {
    await browser.open()
    await browser.useLocale(locale)
    for (const { key, steps } of scenarios) {
      let ok = false
      for (let attempt = 0; attempt < TRIES && !ok; attempt++) {
        ok = (await browser.attempt(`prod-${key}`, steps)).ok
      }
      if (ok) onPassed(++passed)
      else failed.push(key)
    }
    return failed
  } finally {
    await browser.dispose()
  }
}
