// Walks the scenarios of the validation stage once more after a release, at the production address. The result is only shown: the release
// stays live if they fail.

import { plural } from '../../../../common/amounts'
import type { Env } from '../../../core/platform'
import type { Run } from '../../../session/records'
import { workNow } from '../../common/record'
import { STOPPED, start } from '../../common/work'
import { latestValidation, ValidationBrowser } from '../../validation'
import type { ScenarioResult } from '../../validation/records'
import { POST_VALIDATION, type Stage10Memory } from '../memory'
import { validationStatus } from '../record/load'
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

/** The screen is told of progress at most so often. */
const PACE_MS = 250
/** A scenario counts as failed after so many attempts. */
const MOST_ATTEMPTS = 2

/** Begins to walk the scenarios. That goes on beside the stage's other work, and the next release ends it. */
export function validateRelease(record: Stage10Memory, released: ReleasedAt): void {
  const work = {
    ...workNow(`Validating ${released.url}…`),
    step: null,
    kind: 'deploy' as const,
    // The application can quit meanwhile without asking: nothing is lost.
    harmless: true as const,
  }
  const task = {
    run: ({ signal }: { signal: AbortSignal }) => validate(record, released, signal),
    async failed({ message, stopped }: { message: string; stopped: boolean }) {
      if (stopped) return
      const { passed = 0, total = 0 } = record.postValidation ?? {}
      const note = `Couldn’t run the scenarios on production: ${message}`
      record.postValidation = { status: 'failed', passed, total, note }
    },
  }
  start(store, record, work, task, POST_VALIDATION)
}

/** Ends the walk when another version is about to go live: the results would be that version's. */
export function endValidation(record: Stage10Memory): void {
  const underWay = record.sideWork.get(POST_VALIDATION)
  if (!underWay) return
  underWay.controller.abort(STOPPED)
  record.postValidation = null
}

async function validate(record: Stage10Memory, released: ReleasedAt, signal: AbortSignal): Promise<void> {
  const show = (state: PostValidation, withinMs?: number) => {
    // After the next release has begun, `postValidation` is that one's.
    signal.throwIfAborted()
    record.postValidation = state
    store.emit(record, withinMs)
  }

  const latest = await latestValidation(record.project.id)
  if (!latest?.scenarios.length) {
    show({ status: 'skipped', passed: 0, total: 0, note: 'No validation scenarios to run.' })
    return
  }

  // Scenarios for which somebody has to sign in are left out: they would need an account on production.
  const scenarios = latest.scenarios.filter(({ key }) => !latest.signedIn.includes(key))
  const skippedCount = latest.scenarios.length - scenarios.length
  const skippedNote = skippedCount
    ? `${plural(skippedCount, 'signed-in scenario')} not run on production.`
    : null

  const total = scenarios.length
  const failed = total
    ? await walkAll(scenarios, latest.locale, released, signal, passed =>
        show({ status: 'running', passed, total, note: null }, PACE_MS),
      )
    : []
  const passed = total - failed.length
  const failedNote = failed.length ? `Failed on production: ${failed.join(', ')}` : null
  const note = [failedNote, skippedNote].filter(Boolean).join('. ') || null
  show({ status: validationStatus(failed.length, total), passed, total, note })

  const { runId, deploymentId } = released
  // Should the record no longer have the run, its id is enough to write to its log.
  const run = record.runs.find(({ id }) => id === runId) ?? ({ id: runId } as Run)
  store.log(record, run, [eventChunk({ type: 'post-validation', deploymentId, passed, total, failed })])
}

/** Walks all scenarios, and answers the keys of those that failed. */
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
      let hasPassed = false
      for (let attempt = 0; attempt < MOST_ATTEMPTS && !hasPassed; attempt++) {
        hasPassed = (await browser.attempt(`prod-${key}`, steps)).ok
      }
      if (hasPassed) {
        passed += 1
        onPassed(passed)
      } else {
        failed.push(key)
      }
    }
    return failed
  } finally {
    await browser.dispose()
  }
}
