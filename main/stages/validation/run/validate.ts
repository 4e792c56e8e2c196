// Carries out one validation: it makes a plan, walks the scenarios in the browser, judges the requirements, and writes the report.

import { plural } from '../../../../common/amounts'
import { stageCalled } from '../../../../common/stage-kinds'
import { messageOf } from '../../../core/result'
import { readStageFile, type Tree } from '../../../git'
import { ownVersions } from '../../../pipeline'
import type { Run } from '../../../session/records'
import type { Drive } from '../../common/drive'
import { askAndRead } from '../../common/once-more'
import { targetOf } from '../../common/record'
import { completeRun } from '../../common/runs'
import { bringCheckout, inCheckout } from '../../common/turn'
import { parseProductFeatures } from '../../definition'
import type { ValidationBrowser } from '../browser/browser'
import type { Stage09Memory } from '../memory'
import { localeOf, ownPlan, type Released, withLive } from '../plan/live'
import { addScenarios, parsePlan, untriedRequirements } from '../plan/parse'
import { morePrompt, planPrompt, planProtocol, verifyPrompt, verifyProtocol } from '../plan/prompts'
import { decideReuse, type PriorPlan, productHash } from '../plan/reuse'
import { userScenarios } from '../plan/scenarios'
import { readAccount } from '../record/account'
import { SCREENS_PATH } from '../record/paths'
import { noAddress } from '../record/phase'
import { beginResults } from '../record/results'
import { isAnother, otherVersionSince, readTarget } from '../record/target'
import type { Stage09Event, TestAccount, ValidationPlan } from '../records'
import { log, store, tell, workOn } from '../store'
import { verify } from '../verdict/verify'
import { ask, PLANNER, VERIFIER } from './ask'
import { openBrowser } from './browser'
import { priorPlan, releasedBefore } from './earlier-runs'
import { type FeaturesText, readFeatures } from './features'
import { reportRequirements, reportScenarios, writeReport } from './report'
import { walkScenarios } from './scenarios'

type Planned = Omit<Extract<Stage09Event, { type: 'plan' }>, 'type' | 'locale'>

/** Validates the live version. Before, the run has to be claimed, and the record emptied. `replan`: the user wants a new plan. */
export async function validate(record: Stage09Memory, drive: Drive, replan: boolean): Promise<void> {
  const { run, signal } = drive
  const since = Date.now()
  const { url, version, deploymentId } = record.target
  if (!url) throw new Error(noAddress(record))
  log(record, run, { type: 'target', url, version, deploymentId })
  // The log has the settings themselves, and not where each of them comes from.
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
    plan = await planScenarios(record, drive, browser, { features, prior, released, url, replan })
    const account = await useTestAccount(record, drive, browser, plan)
    await walkScenarios(record, drive, browser, plan, account)
  } finally {
    await browser.dispose()
  }

  await requireSameVersion(record, run)
  // Ends here if another computer has taken the run over, so that only one of them hands in results.
  await drive.check()
  await reportScenarios(record, drive)

  await judgeRequirements(record, drive, plan)
  await reportRequirements(record, drive)
  await drive.check()
  await writeReport(record, drive, plan, {
    since,
    former: [prior?.event.plan ?? [], ...released.map(({ plan }) => plan)].flat(),
  })

  await requireSameVersion(record, run)
  signal.throwIfAborted()
  await completeRun(store, record, run, {
    costUsd: record.costUsd,
    outputs: ownVersions(record.stage.number, [record.report]),
  })
}

interface PlanInput {
  features: FeaturesText
  /** The last plan of an earlier run. */
  prior: PriorPlan | null
  /** Earlier releases, whose scenarios are walked again. */
  released: readonly Released[]
  /** The address that is validated. */
  url: string
  replan: boolean
}

/** Uses the last plan again, or has an agent make a new one. Then adds the scenarios of earlier releases. */
async function planScenarios(
  record: Stage09Memory,
  drive: Drive,
  browser: ValidationBrowser,
  { features, prior, released, url, replan }: PlanInput,
): Promise<ValidationPlan> {
  const { run } = drive
  const planFields = await inCheckout(store, record, drive, async tree => {
    await updateCheckout(record, drive, tree)
    const sha = await tree.head()
    if (sha) log(record, run, { type: 'commit', sha, branch: tree.branch })

    workOn(record, `Comparing ${features.label} with the last plan…`)
    const hash = productHash(features.text)
    const { reuse, line } = decideReuse(prior, { label: features.label, hash }, replan)
    if (line) tell(record, run, line)
    if (!reuse || !prior) {
      const newPlan = await makePlan(record, drive, tree, features, {
        url,
        locale: localeOf(released),
        replan,
      })
      return { ...newPlan, productHash: hash }
    }
    const { plan, agent, model, reusedFrom = prior.run } = prior.event
    return { plan, agent, model, product: features.label, productHash: hash, reusedFrom }
  })

  const complete = withLive(ownPlan(planFields.plan), released)
  const { plan } = complete
  for (const line of linesOnEarlierReleases(complete)) tell(record, run, line)
  const locale = await useLocale(record, drive, browser, plan)
  log(record, run, { type: 'plan', ...planFields, plan, locale })
  store.emit(record)
  return plan
}

/** Gives the test account to the browser, if the plan needs one. Null: none is needed, or there is none. */
async function useTestAccount(
  record: Stage09Memory,
  { run }: Drive,
  browser: ValidationBrowser,
  plan: ValidationPlan,
): Promise<TestAccount | null> {
  const userCount = userScenarios(plan).length
  const account = userCount ? await readAccount(record.project.id) : null
  record.accountUser = account?.username ?? record.accountUser
  if (account) await browser.useAccount(account)
  else if (userCount) tell(record, run, accountNeeded(userCount), 'error')
  return account
}

/** An agent compares the scenarios' results with the requirements. */
const judgeRequirements = (record: Stage09Memory, drive: Drive, plan: ValidationPlan): Promise<void> =>
  inCheckout(store, record, drive, async tree => {
    const mode = record.policy.llmReview
    const answer = await ask(record, drive, tree, VERIFIER, {
      prompt: verifyPrompt(plan, record.scenarios),
      protocol: verifyProtocol(mode),
      about: record.target.deploymentId,
      // The report is committed after this, and changes nothing in the answer.
      version: record.target.version,
    })
    const verdict = verify(answer.text, plan, record.scenarios, mode)
    log(record, drive.run, { type: 'verify', ...verdict, agent: answer.engine, model: answer.model })
  })

/** Lines for the run's log on the scenarios of earlier releases. */
function linesOnEarlierReleases({ plan, lost }: ReturnType<typeof withLive>): string[] {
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

/**
 * Brings the newest code of the base branch into the checkout: the live version was built from that, and the plan is made from
 * the code.
 */
async function updateCheckout(record: Stage09Memory, { run, signal }: Drive, tree: Tree): Promise<void> {
  try {
    await tree.catchUp()
    await tree.followBase()
  } catch (error) {
    signal.throwIfAborted()
    // The validation goes on, since the browser sees the live version anyway.
    tell(record, run, `The plan may know an older version of the code: ${messageOf(error)}`, 'error')
  }
}

/** An agent plans the scenarios. If it forgets some requirements, it is asked once more for those. */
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
  // An answer that an interrupted run has paid for is used again. A user who wants a new plan has seen that one, so the run's
  // id makes this question a new one.
  const common = { protocol: planProtocol(name), about: replan && drive.run.id }
  const context = { document: name, features: parseProductFeatures(text) }
  const first = await askAndRead(
    again => ask(record, drive, tree, PLANNER, { prompt: planPrompt(subject), ...common }, again),
    async ({ text, engine: agent, model }) => ({ ...parsePlan(text, context), agent, model }),
  )

  const { agent, model } = first
  let { plan, notes } = first
  const untried = untriedRequirements(plan)
  if (untried.length) {
    tell(record, drive.run, `No scenario tries ${untried.map(({ id }) => id).join(', ')}: asking once more.`)
    const prompt = morePrompt(subject, plan, untried)
    // If this fails, the first plan is good enough.
    const more = await ask(record, drive, tree, PLANNER, { prompt, ...common }).catch(error => {
      drive.signal.throwIfAborted()
      tell(record, drive.run, messageOf(error), 'error')
    })
    if (more) {
      const complete = addScenarios(plan, more.text)
      plan = complete.plan
      notes = [...notes, ...complete.notes]
    }
  }

  const untriedNotes = untriedRequirements(plan).map(
    ({ text }) => `No scenario tries “${text}”: it’s yours to try.`,
  )
  for (const note of [...notes, ...untriedNotes]) tell(record, drive.run, note)
  return { plan, product: label, agent, model }
}

/** Sets the browser's language, and tells in the log which one that is. Null: it stays this computer's. */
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

function accountNeeded(count: number): string {
  const scenarios = count === 1 ? '1 scenario needs' : `${count} scenarios need`
  return `${scenarios} a signed-in user and there’s no test account: add one in this stage, then re-run.`
}

/** Throws when another version was live in between: then some of the pages may have been that version's. */
async function requireSameVersion(record: Stage09Memory, { startedAt }: Run): Promise<void> {
  await readTarget(record)
  const { tested, target } = record
  if (!tested) return

  let otherVersion: string | null = null
  if (isAnother(tested, target)) otherVersion = target.version ?? 'Another version'
  else if (startedAt) otherVersion = await otherVersionSince(record.project.id, tested, startedAt)
  if (!otherVersion) return
  throw new Error(
    `${otherVersion} was deployed to test while ${tested.version ?? 'the one before'} was validated: run the validation again.`,
  )
}
