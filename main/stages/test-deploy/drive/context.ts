// What the steps of a deployment are given, and where their words go.

import { shortened } from '../../../core/process'
import type { DeployStepKey } from '../../../deploy/records'
import type { DeployPlan, LineLevel, StepContext } from '../../../deploy/steps/records'
import type { Checkout } from '../../../git'
import { visible } from '../../common/text'
import type { Stage08Memory } from '../memory'
import { KEPT_LINES } from '../record/load'
import { stepChunks, stepKey } from '../record/log'
import type { StepLine } from '../records'
import { masker, secretsOf } from '../setup/secrets'
import { store } from '../store'
import { noteStopped } from './stopped'
import type { Deploying } from './take-run'

/** A deployment on its way. */
export interface Journey {
  r: Stage08Memory
  run: Deploying
  context: StepContext
  /** Takes the values of the setup's variables out of a text. */
  mask(text: string): string
}

/** How long a colleague may have to wait until they can put back what this computer is about to change. */
const TOLD_MS = 3000
/** A live version that was stopped is started again before the application ends. */
const WIND_DOWN_MS = 120_000

export function journeyOf(
  r: Stage08Memory,
  run: Deploying,
  deployment: StepContext['deployment'],
  plan: DeployPlan,
  checkout: Checkout,
): Journey {
  const savePlan = async () => {
    run.tell({ type: 'plan', plan })
    noteStopped(
      r,
      plan.changes.some(({ kind }) => kind === 'container'),
    )
  }
  const context: StepContext = {
    ...{ project: r.project, environment: 'test', deployment, tools: r.stage.tools, plan, checkout },
    ...{ setup: r.setup, host: r.host, env: run.env, signal: run.signal },
    liveVersion: r.live?.version ?? r.environment?.liveVersion ?? null,
    add: () => {},
    activity: run.say,
    savePlan,
    async before(change) {
      plan.changes.push(change)
      if (change.kind === 'container' && r.working) r.working = { ...r.working, windDownMs: WIND_DOWN_MS }
      await savePlan()
      await store.delivered(r, AbortSignal.timeout(TOLD_MS)).catch(() => {})
    },
  }
  return { r, run, context, mask: masker(r.setup ? secretsOf(r.setup) : []) }
}

const WRITTEN_MS = 2500
/** Products print whole pages in one line; each is sent to the screen with every change. */
const LONGEST_LINE = 2000

const clock = () => new Date().toTimeString().slice(0, 8)

/** Shows what a step says, and writes it into the run's log. */
export async function withStepLog<T>(
  { r, run, context, mask }: Journey,
  key: DeployStepKey,
  work: (add: StepContext['add']) => Promise<T>,
): Promise<T> {
  const logged = stepKey(key, context.deployment.id, run.isBorrowed)
  let waiting: StepLine[] = []
  r.lines.set(key, [])
  const add = (text: string, level: LineLevel = 'info') => {
    const line = { t: clock(), level, text: shortened(visible(mask(text)), LONGEST_LINE) }
    waiting.push(line)
    r.lines.set(key, [...(r.lines.get(key) ?? []), line].slice(-KEPT_LINES))
    store.emit(r)
  }
  const write = () => {
    store.log(r, run.run, stepChunks(logged, waiting))
    waiting = []
  }
  const timer = setInterval(write, WRITTEN_MS).unref()
  try {
    return await work(add)
  } finally {
    clearInterval(timer)
    write()
  }
}
