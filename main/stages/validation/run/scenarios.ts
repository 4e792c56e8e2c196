// Walks the planned scenarios in the browser, one after the other, and logs the results.

import type { Drive } from '../../common/drive'
import type { ValidationBrowser } from '../browser/browser'
import type { Stage09Memory } from '../memory'
import { userScenarios } from '../plan/scenarios'
import { shotPath, tracePath } from '../record/paths'
import { writeResult } from '../record/results'
import type { Attempt, PlannedScenario, Stage09Event, TestAccount, ValidationPlan } from '../records'
import { log, tell, workOn } from '../store'

type SeenResult = Omit<Extract<Stage09Event, { type: 'scenario' }>, 'type' | 'key'>

/** The result of a scenario that needs a signed-in user when nobody could sign in. */
const NOT_WALKED = {
  status: 'failed',
  passedOnRetry: false,
  durationMs: 0,
  screenshot: null,
  trace: null,
} as const
const NO_ACCOUNT = 'Needs a signed-in user: add a test account in this stage, then re-run.'

export async function walkScenarios(
  record: Stage09Memory,
  drive: Drive,
  browser: ValidationBrowser,
  plan: ValidationPlan,
  account: TestAccount | null,
): Promise<void> {
  const { run, signal } = drive
  const userKeys = userScenarios(plan)
  /**
   * Resolves with why nobody could sign in, or with null. The first scenario that needs a user begins it, and it counts for
   * all.
   */
  let signingIn: Promise<string | null> | null = null
  for (const scenario of plan.scenarios) {
    const { key, name } = scenario
    const needsUser = userKeys.includes(key)
    signal.throwIfAborted()
    const row = record.scenarios.find(each => each.key === key)
    if (row) row.status = 'running'
    const show = () => workOn(record, `${key} · ${name}`, key)
    show()

    /** Why the scenario can't be walked. Null: it can. */
    let blocked: string | null = null
    if (needsUser) {
      signingIn ??= signIn(record, drive, browser, plan, account)
      blocked = await signingIn
      // Signing in has shown its own activity meanwhile.
      show()
    }

    const result = blocked
      ? { ...NOT_WALKED, error: blocked }
      : await tryTwice(record, drive, browser, scenario, needsUser)
    log(record, run, { type: 'scenario', key, ...result })
    show()
  }
}

/** Signs in with the test account. Answers why that has failed, or null. */
async function signIn(
  record: Stage09Memory,
  { run, signal }: Drive,
  browser: ValidationBrowser,
  { signIn: entry }: ValidationPlan,
  account: TestAccount | null,
): Promise<string | null> {
  if (!account || !entry) return NO_ACCOUNT
  const { username } = account
  const where = `Signing in to ${record.target.host ?? record.target.url} as ${username}`
  workOn(record, `${where}…`)
  tell(
    record,
    run,
    `${where} for the signed-in scenarios (the password goes through the browser’s secrets, never the log).`,
    'info',
  )
  const error = await browser.signIn(entry)
  signal.throwIfAborted()
  const failure = error && `Couldn’t sign in as ${username}: ${error}`
  tell(record, run, failure ?? `Signed in as ${username}.`, failure ? 'error' : 'ok')
  log(record, run, { type: 'sign_in', ok: !error, username, error })
  return failure
}

/** Walks a scenario, and once more if it fails: the pages of a product that was just deployed may be slow the first time. */
async function tryTwice(
  record: Stage09Memory,
  { run, signal }: Drive,
  browser: ValidationBrowser,
  scenario: PlannedScenario,
  asUser: boolean,
): Promise<SeenResult> {
  const { key, feature, name, steps, since } = scenario
  const attempts: Attempt[] = []
  do {
    await browser.as(asUser ? 'user' : 'visitor')
    attempts.push(await browser.attempt(key, steps))
    signal.throwIfAborted()
  } while (!attempts.at(-1)!.ok && attempts.length < 2)

  const [first] = attempts as [Attempt]
  const last = attempts.at(-1)!
  const isFlaky = last.ok && attempts.length > 1
  let status: SeenResult['status'] = last.ok ? 'passed' : 'failed'
  if (isFlaky) status = 'flaky'

  const picture = last.screenshot ?? first.screenshot
  if (picture) await writeResult(record, run.id, shotPath(key), picture)
  if (attempts.length > 1) {
    const trace = {
      scenario: { key, feature, name, steps },
      target: record.tested?.url ?? null,
      attempts: attempts.map(({ ok, error, durationMs, calls }, index) => ({
        attempt: index + 1,
        ok,
        error,
        durationMs,
        calls,
      })),
    }
    await writeResult(record, run.id, tracePath(key), `${JSON.stringify(trace, null, 2)}\n`)
  }

  const error = isFlaky ? first.error : last.error
  return {
    status,
    passedOnRetry: isFlaky,
    durationMs: attempts.reduce((sum, { durationMs }) => sum + durationMs, 0),
    // The scenario passed in an earlier release. So the product has changed, and the plan isn't to blame.
    error: error && since ? `Worked in iteration ${since}. ${error}` : error,
    screenshot: picture ? shotPath(key) : null,
    trace: attempts.length > 1 ? tracePath(key) : null,
  }
}
