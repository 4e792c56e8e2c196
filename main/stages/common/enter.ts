// Brings a stage to where its agent works: the checkout, on the stage's branch.

import type { Env } from '../../core/platform'
import { ensureCheckout, enterStage, findCheckout } from '../../git'
import type { Run } from '../../session/records'
import { type Fold, line, log } from './log'
import { type StageRecord, targetOf } from './stage-record'
import type { StageStore } from './store'
import type { Job } from './work'

export async function enter<R extends StageRecord, V>(
  store: StageStore<R, V>,
  r: R,
  run: Run,
  { signal, say }: Job,
  env: Env,
  fold: Fold<R>,
): Promise<void> {
  // Git takes a stage that was approved for finished until it knows that the stage runs again.
  if (r.stage.status !== 'running') await reread(store, r)
  r.checkout = await findCheckout(r.project.id)
  if (!r.checkout) {
    const { repository, repositoryUrl, branch } = r.project.facts
    say(`Cloning ${repository}…`)
    const ensured = await ensureCheckout(r.project.id, repositoryUrl || repository || '', env, {
      branch,
      signal,
      onLine: say,
    })
    if (!ensured.ok) {
      r.missingRepository = ensured.missing?.github ?? null
      throw new Error(ensured.message)
    }
    const { checkout, how } = ensured
    r.checkout = checkout
    await log(r, run, [line.event({ type: 'checkout', path: checkout.display, how })], fold)
  }
  signal.throwIfAborted()
  await enterStage(targetOf(r), { env, runId: run.id, onLine: say })
  signal.throwIfAborted()
}

/** For what goes wrong with an outdated stage. */
export async function reread<R extends StageRecord, V>(store: StageStore<R, V>, r: R): Promise<void> {
  const read = await store.refresh(r)
  if (!read.ok) throw new Error(`Couldn’t read the stage from the Pipeline API: ${read.error.message}`)
}
