// One run, step by step: the plan, the walk through the product, the verdict, the report.

import { plural } from '../../../../common/amounts'
import { stageCalled } from '../../../../common/stage-kinds'
import { messageOf } from '../../../core/result'
import { readStageFile, type Tree } from '../../../git'
import { ownVersions } from '../../../pipeline'
import type { Run } from '../../../session/records'
import type { Drive } from '../../common/drive'
import { orOnceMore } from '../../common/once-more'
import { targetOf } from '../../common/record'
import { completeRun } from '../../common/runs'
import { bringCheckout, inCheckout } from '../../common/turn'
import { parseProductFeatures } from '../../definition'
import type { ValidationBrowser } from '../browser/browser'
import type { Stage09Memory } from '../memory'
import { localeOf, ownPlan, withLive } from '../plan/live'
import { parsePlan, untried, withMore } from '../plan/parse'
import { morePrompt, planPrompt, planProtocol, verifyPrompt, verifyProtocol } from '../plan/prompts'
import { decideReuse, productHash } from '../plan/reuse'
import { userScenarios } from '../plan/scenarios'
import { readAccount } from '../record/account'
import { SCREENS_PATH } from '../record/paths'
import { noAddress } from '../record/phase'
import { beginResults } from '../record/results'
import { isAnother, readTarget, seenMeanwhile } from '../record/target'
import type { Stage09Event, ValidationPlan } from '../records'
import { log, store, tell, workOn } from '../store'
import { verify } from '../verdict/verify'
import { ask, PLANNER, VERIFIER } from './ask'
import { openBrowser } from './browser'
import { priorPlan, releasedBefore } from './earlier-runs'
import { type FeaturesText, readFeatures } from './features'
import { reportRequirements, reportScenarios, writeReport } from './report'
import { walk } from './scenarios'

type Planned = Omit<Extract<Stage09Event, { type: 'plan' }>, 'type' | 'locale'>

/** The run is claimed, and the record empty. */
export async function validate(record: Stage09Memory, drive: Drive, replan: boolean): Promise<void> {
  const { run, signal } = drive
  const since = Date.now()
  const { url, version, deploymentId } = record.target
  if (!url) throw new Error(noAddress(record))
  log(record, run, { type: 'target', url, version, deploymentId })
  const { sources, ...effective } = record.policy
  log(record, run, { type: 'policy', override: record.override, effective })
  await beginResults(record, run.id)

  workOn(record, 'Preparing the checkout…')
  await bringCheckout(store, record, drive)
  workOn(record, `Reading ${record.featuresDoc}…`)
  const features = await readFeatures(record)
  if (!features) {
    throw new Error(
      `${record.featuresDoc} isn’t approved yet: there are no requirements to validate (${stageCalled(record.project.stages, 'features')}).`,
    )
  }
  const prior = await priorPlan(record.runs, run)
  const released = await releasedBefore(record)

  const browser = await openBrowser(record, drive, url)
  let plan: ValidationPlan
  try {
    const planned = await inCheckout(store, record, drive, async tree => {
      await readNewest(record, drive, tree)
      const sha = await tree.head()
      if (sha) log(record, run, { type: 'commit', sha, branch: tree.branch })
      workOn(record, `Comparing ${features.label} with the last plan…`)
      const hash = productHash(features.text)
      const { reuse, line } = decideReuse(prior, { label: features.label, hash }, replan)
      if (line) tell(record, run, line)
      if (!reuse || !prior) {
        return {
          ...(await makePlan(record, drive, tree, features, { url, locale: localeOf(released), replan })),
          productHash: hash,
        }
      }
      const { plan, agent, model, reusedFrom = prior.run } = prior.event
      return {
        plan,
        agent,
        model,
        product: features.label,
        productHash: hash,
        reusedFrom,
      }
    })
    const whole = withLive(ownPlan(planned.plan), released)
    plan = whole.plan
    for (const line of linesOf(whole)) tell(record, run, line)
    const locale = await useLocale(record, drive, browser, plan)
    log(record, run, { type: 'plan', ...planned, plan, locale })
    store.emit(record)
    const users = userScenarios(plan).length
    const account = users ? await readAccount(record.project.id) : null
    record.accountUser = account?.username ?? record.accountUser
    if (account) await browser.useAccount(account)
    else if (users) tell(record, run, accountNeeded(users), 'error')
    await walk(record, drive, browser, plan, account)
  } finally {
    await browser.dispose()
  }
  await mustBeSame(record, run)
  await drive.check()
  await reportScenarios(record, drive)

  await inCheckout(store, record, drive, async tree => {
    const mode = record.policy.llmReview
    const {
      engine: agent,
      model,
      text,
    } = await ask(record, drive, tree, VERIFIER, {
      prompt: verifyPrompt(plan, record.scenarios),
      protocol: verifyProtocol(mode),
      about: [record.target.version, record.target.deploymentId],
    })
    log(record, run, { type: 'verify', ...verify(text, plan, record.scenarios, mode), agent, model })
  })
  await reportRequirements(record, drive)
  await drive.check()
  await writeReport(record, drive, plan, {
    since,
    former: [prior?.event.plan ?? [], ...released.map(({ plan }) => plan)].flat(),
  })
  await mustBeSame(record, run)
  signal.throwIfAborted()
  await completeRun(store, record, run, {
    costUsd: record.costUsd,
    outputs: ownVersions(record.stage.number, [record.report]),
  })
}

function linesOf({ plan, lost }: ReturnType<typeof withLive>): string[] {
  const live = plan.scenarios.filter(({ since }) => since)
  return [
    ...(live.length
      ? [
          `${plural(live.length, 'scenario')} of earlier releases walked again: what is live must go on working.`,
        ]
      : []),
    ...lost.map(name => `“${name}” passed in an earlier release and can’t be walked again: try it yourself.`),
  ]
}

/** What the address shows was built from the base branch, which has moved on since the stage's first run. */
async function readNewest(record: Stage09Memory, { run, signal }: Drive, tree: Tree): Promise<void> {
  try {
    await tree.catchUp()
    await tree.followBase()
  } catch (error) {
    signal.throwIfAborted()
    // The browser sees what is live all the same.
    tell(record, run, `The plan may know an older version of the code: ${messageOf(error)}`, 'error')
  }
}

async function makePlan(
  record: Stage09Memory,
  drive: Drive,
  tree: Tree,
  { text, name, label, source }: FeaturesText,
  { url: target, locale, replan }: { url: string; locale: string | undefined; replan: boolean },
): Promise<Omit<Planned, 'productHash'>> {
  const screens = await readStageFile(targetOf(record), SCREENS_PATH).catch(() => null)
  const subject = {
    projectName: record.project.name,
    target,
    screens,
    locale,
    product: text,
    productSource: source,
  }
  // Whoever asks for a new plan has seen the one of a run that was cut off.
  const how = { protocol: planProtocol(name), about: replan && drive.run.id }
  const context = { document: name, features: parseProductFeatures(text) }
  const first = await orOnceMore(
    again => ask(record, drive, tree, PLANNER, { prompt: planPrompt(subject), ...how }, again),
    async ({ text, engine: agent, model }) => ({ ...parsePlan(text, context), agent, model }),
  )
  const { agent, model } = first
  let { plan, notes } = first
  const open = untried(plan)
  if (open.length) {
    tell(record, drive.run, `No scenario tries ${open.map(({ id }) => id).join(', ')}: asking once more.`)
    const prompt = morePrompt(subject, plan, open)
    // The first plan holds without it.
    const more = await ask(record, drive, tree, PLANNER, { prompt, ...how }).catch(error => {
      drive.signal.throwIfAborted()
      tell(record, drive.run, messageOf(error), 'error')
    })
    if (more) {
      const complete = withMore(plan, more.text)
      plan = complete.plan
      notes = [...notes, ...complete.notes]
    }
  }
  const left = untried(plan).map(({ text }) => `No scenario tries “${text}”: it’s yours to try.`)
  for (const note of [...notes, ...left]) tell(record, drive.run, note)
  return { plan, product: label, agent, model }
}

async function useLocale(
  record: Stage09Memory,
  { run }: Drive,
  browser: ValidationBrowser,
  plan: ValidationPlan,
): Promise<string | null> {
  const { locale, from } = await browser.useLocale(plan.locale ?? null)
  const host = record.tested?.host ?? record.tested?.url
  const lines = {
    plan: `The plan’s texts are in ${locale}: the browser asks for ${locale}.`,
    app: `The plan doesn’t say which language its texts are in: the browser asks for ${locale}, the one ${host} serves when a browser asks for none.`,
    neither: `Neither the plan nor ${host} says which language the texts are in: the browser keeps this machine’s language.`,
  }
  tell(record, run, lines[from ?? 'neither'])
  return locale
}

const accountNeeded = (count: number) =>
  `${count === 1 ? '1 scenario needs' : `${count} scenarios need`} a signed-in user and there’s no test account: add one in this stage, then re-run.`

/** Half of the pages may have been another version's. */
async function mustBeSame(record: Stage09Memory, { startedAt }: Run): Promise<void> {
  await readTarget(record)
  const { tested, target } = record
  if (!tested) return
  const other = isAnother(tested, target)
    ? (target.version ?? 'Another version')
    : startedAt && (await seenMeanwhile(record.project.id, tested, startedAt))
  if (!other) return
  throw new Error(
    `${other} was deployed to test while ${tested.version ?? 'the one before'} was validated: run the validation again.`,
  )
}
