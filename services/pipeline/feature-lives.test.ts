// What can happen to a feature between its choice and its release. After each life, the next iteration's agent has to hear
// of the product as it is: what is live, what is built and waits for a release, and what is still to be built.

import { expect, test } from 'vitest'
import { EDIT_LINE } from '../../common/edits'
import type { BacklogItem, RunInputs } from '../../main/session/records'
import { takenOutById } from '../storage/migrations/027-taken-out-by-id'
import { NEW_PROJECT, testProject } from './for-tests'
import { STANDARD } from './template-store'

/**
 * Plays projects through the services by requests and keeps beside them a small model of the same
 * product: the approved list, the list that the plan is for, what is built and what is live. The
 * helpers from product() advance both together, from choosing through planning and building to
 * release, so their order matters. mustBeTold() then begins the next iteration and compares the
 * inputs of its first run with that model. Tests that go past a helper have to correct the model
 * by hand or write out what they expect. The last two tests are about something else: which edits
 * in a run's log an approval has seen.
 */
const KIND_OF = {
  features: 'features',
  plan: 'phase_breakdown',
  build: 'implementation',
  release: 'deploy_production',
}
type StageName = keyof typeof KIND_OF

/**
 * The stages come out in the order of STANDARD, whatever the order of the kinds passed in.
 * stageOf() counts positions in that same array of kinds, so callers have to list them in
 * STANDARD's order, or requests would go to the wrong stage.
 */
const pipelineOf = (kinds: readonly string[]) => ({
  content: JSON.stringify({
    apiVersion: 'plovin/v1',
    spec: {
      kind: 'loop',
      stages: STANDARD.filter(({ kind }) => kinds.includes(kind)),
      loop: { reentryStageId: 'features', phases: [] },
    },
  }),
})

/** "Cart: At the door" by the feature's id. In brackets, it is left out. */
type List = Record<string, string>

/** What a feature is in the list that is approved first, and in the two that follow on it. Null: it isn't in the list. */
type Life = [first: string | null, then: string | null, last?: string | null]

/**
 * Keys are the ids of features, so a new text under the same id is a change or a new name, while a
 * split or a merge ends some ids and begins others. Where the third text is missing, the second
 * one holds for the last list too.
 */
const LIVES: Record<string, Life> = {
  kept: ['Kept: As it is', 'Kept: As it is'],
  changed: ['Pay: At the door', 'Pay: ONLINE by card'],
  'changed-and-back': ['Mail: Letters', 'Mail: News', 'Mail: Letters'],
  renamed: ['Cart: For goods', 'Basket: For goods'],
  split: ['Search: By name and date', null],
  'split-1': [null, 'Names: By name'],
  'split-2': [null, 'Dates: By date'],
  'merged-1': ['Gifts: To friends', null],
  'merged-2': ['Vouchers: To clients', null],
  merged: [null, 'Presents: To anybody'],
  dropped: ['Chat: With staff', '(Chat: With staff)'],
  'dropped-and-back': ['Maps: Of halls', '(Maps: Of halls)', 'Maps: Of halls'],
  'dropped-and-back-changed': ['Seats: In rows', '(Seats: In rows)', 'Seats: At tables'],
  'changed-and-dropped': ['Stats: By day', '(Stats: By hour)'],
  'left-out': ['(Films: Of shows)', '(Films: Of shows)'],
  'left-out-and-back': ['(Wishes: A list)', 'Wishes: A list'],
  late: [null, 'Blog: Of the club'],
}

/**
 * Index 0 is the list that is approved first, 1 and 2 are those that follow. For
 * "dropped-and-back" they give "Maps: Of halls", then the same in brackets, then without them
 * again. The default for the third text only steps in when it is undefined; a null there would
 * stay null.
 */
const listAt = (index: number): List =>
  Object.fromEntries(
    Object.entries(LIVES).flatMap(([id, [first, then, last = then]]) => {
      // A null gives no entry at all, which differs from a text in brackets: "split" is gone from
      // list 1, while "dropped" is still in it, as left out.
      const text = [first, then, last][index]
      return text ? [[id, text]] : []
    }),
  )

const isLeftOut = (text: string) => text.startsWith('(')
const chosenOf = (list: List): List =>
  Object.fromEntries(Object.entries(list).filter(([, text]) => !isLeftOut(text)))

/** A project, and beside it what its code really is: the services have to know the same. */
async function product(
  builder: Awaited<ReturnType<typeof testProject>>['builder'],
  kinds: readonly string[] = Object.values(KIND_OF),
) {
  const made = await builder('POST', '/projects', { ...NEW_PROJECT, pipelineFile: pipelineOf(kinds) })
  const path = `/projects/${made.data.id}`
  // Stages are numbered from 1. With all four kinds the plan is stage 2 and the release stage 4;
  // without a plan the build moves up to 2. A kind that isn't there would give 0, so callers ask
  // for hasPlan or hasBuild first.
  const stageOf = (name: StageName) => kinds.indexOf(KIND_OF[name]) + 1
  const hasPlan = kinds.includes('phase_breakdown')

  // These records are the expected side of the comparison, kept without asking the services. A
  // list moves from approved to plan.from, plan.features, code.features and code.live, and each
  // step takes what the one before held at that moment. So a later choice can't leak into a build
  // that is under way.
  const approved = { list: {} as List }
  const plan = { from: {} as List, features: {} as List }
  const code = { features: {} as List, live: {} as List }

  const begin = async (stage: StageName) => {
    const run = await builder('POST', `${path}/stages/${stageOf(stage)}/runs`, { trigger: 'user' })
    expect(run).toMatchObject({ status: 201 })
    await builder('PATCH', `/runs/${run.data.id}`, { status: 'running' })
    return run.data.id as string
  }
  // Takes the latest run of the stage from the services, not from begin(), so it also works when a
  // test has begun the run itself. The run has to wait for review before the stage is approved.
  const finish = async (stage: StageName, approval: object = {}) => {
    const { data } = await builder('GET', `${path}/stages`)
    await builder('PATCH', `/runs/${data[stageOf(stage) - 1].lastRunId}`, { status: 'needs_review' })
    const answer = await builder('POST', `${path}/stages/${stageOf(stage)}/approve`, approval)
    expect(answer).toMatchObject({ status: 200 })
  }

  const t = {
    path,
    code,
    begin,
    async choose(list: List) {
      await begin('features')
      // "(Chat: With staff)" becomes the name "Chat" and the description "With staff", with
      // included false and movedToBacklog true. The brackets are a sign of these tests only and
      // never reach the services.
      const featureSelection = Object.entries(list).map(([featureId, text]) => {
        const [name, description] = text.replace(/[()]/g, '').split(': ')
        const included = !isLeftOut(text)
        return { featureId, name, description, included, movedToBacklog: !included }
      })
      await finish('features', { featureSelection })
      // Set only once the approval has gone through, since finish() throws on any answer but 200.
      approved.list = list
    },
    async beginPlan() {
      if (hasPlan) await begin('plan')
      // Fixed when planning begins. If people choose again before finishPlan(), the plan is still
      // for this earlier choice, and the difference has to turn up in the next iteration's
      // backlog.
      plan.from = chosenOf(approved.list)
    },
    /** What is built already stays, and what is new or another now is built behind it. */
    async finishPlan() {
      plan.features = plan.from
      if (!hasPlan) return
      await finish('plan')
      const { data: phases } = await builder('GET', `${path}/phases`)
      // Compares the plan with the code by id and text. With "Pay: At the door" built, a plan of
      // "Pay: ONLINE by card" and "Chat: With staff" gives the work "Pay (change)" and "Chat". A
      // feature whose text is the same gives none.
      const added = Object.entries(plan.features).flatMap(([id, text]) => {
        const name = text.split(': ')[0]!
        if (code.features[id] === text) return []
        return code.features[id] ? `${name} (change)` : name
      })
      const kept = phases.filter(({ status }: { status: string }) => status === 'merged')
      const works = added.filter(name => name.endsWith(' (change)'))
      // Says which feature each change belongs to, as in { "Pay (change)": "Pay" }. New features
      // aren't in it, as their work has their own name.
      const changes = Object.fromEntries(works.map(name => [name, name.replace(' (change)', '')]))
      const next = { number: kept.length + 1, name: `Phase ${kept.length + 1}`, features: added, changes }
      // Merged phases are sent back as they came, and the new one takes the number behind them.
      // With nothing to add, only the merged ones are sent, so that no empty phase arises.
      await builder('PUT', `${path}/phases`, { phases: added.length ? [...kept, next] : kept })
    },
    /** `skipped` are names of features, or of changes, whose tasks people have skipped. */
    async mergePhases(skipped: string[] = []) {
      const { data: phases } = await builder('GET', `${path}/phases`)
      for (const { id, status } of phases) {
        if (status !== 'merged') await builder('POST', `${path}/phases/${id}/approve`, { skipped })
      }
      // The model looks for the feature's plain name among the skipped ones, while a phase lists a
      // change as "Pay (change)". To skip a change, a test therefore has to pass both names.
      const isBuilt = ([, text]: [string, string]) => !skipped.includes(text.split(': ')[0]!)
      // What the plan doesn't name any more stays in the product.
      Object.assign(code.features, Object.fromEntries(Object.entries(plan.features).filter(isBuilt)))
    },
    async finishBuild(skipped: string[] = []) {
      await t.mergePhases(skipped)
      await finish('build')
    },
    async release() {
      await begin('release')
      await finish('release')
      // Has to be a copy: mergePhases() writes into code.features itself, and a shared object
      // would make later builds live without a release.
      code.live = { ...code.features }
    },
    /** Plans and builds whatever is open. */
    async build() {
      await t.beginPlan()
      await t.finishPlan()
      await begin('build')
      await t.finishBuild()
    },
    async buildAnew() {
      await t.build()
      await t.release()
    },
    /** Begins the next iteration, and compares what its agent is told with what the code is. */
    async mustBeTold() {
      // Force ends the iteration even with stages still open, which lets a test call this at any
      // point of the way.
      const started = await builder('POST', `${path}/iterations`, { force: true })
      expect(started).toMatchObject({ status: 201 })
      const { inputs } = (await builder('GET', `/runs/${await begin('features')}`)).data as {
        inputs: RunInputs
      }
      // Brackets don't count here. A feature that is built and then left out with the same text is
      // still in the product, so it isn't expected in the backlog; one that was left out and never
      // built is.
      const isBuilt = ([id, text]: [string, string]) => code.features[id] === text.replace(/[()]/g, '')
      const open = Object.entries(approved.list).filter(entry => !isBuilt(entry))
      // A feature can be expected twice, with different texts: when "Pay: ONLINE by card" is built
      // but "Pay: At the door" is still live, the first is waiting and the second is shipped.
      const waiting = Object.entries(code.features).filter(([id, text]) => code.live[id] !== text)
      expect(told(inputs)).toEqual({
        shipped: code.live,
        built: Object.fromEntries(waiting),
        backlog: Object.fromEntries(open.map(([id, text]) => [id, text.replace(/[()]/g, '')])),
      })
      return inputs
    },
  }
  return t
}

/**
 * Brings the three lists of the inputs into the form of List, so that they compare with the model
 * regardless of order. A list that is missing counts as empty. Backlog items are keyed by the
 * feature they came from, not by their own id.
 */
function told({ shipped = [], built = [], backlog = [] }: RunInputs) {
  const textOf = ({ id, name, description }: { id: string; name: string; description: string }) => [
    id,
    `${name}: ${description}`,
  ]
  const itemOf = ({ source, title, description }: BacklogItem) => [source.id, `${title}: ${description}`]
  // A list with the same feature twice is longer than its record.
  expect(new Set(shipped.map(({ id }) => id)).size).toBe(shipped.length)
  return {
    shipped: Object.fromEntries(shipped.map(textOf)),
    built: Object.fromEntries(built.map(textOf)),
    backlog: Object.fromEntries(backlog.map(itemOf)),
  }
}

type Product = Awaited<ReturnType<typeof product>>

/** All steps to the release. A life may happen before each of them, or behind the last one. */
const STEPS: [string, (t: Product) => Promise<unknown>][] = [
  ['before it is planned', t => t.beginPlan()],
  ['while it is planned', t => t.finishPlan()],
  ['before it is built', t => t.begin('build')],
  ['while it is built', t => t.finishBuild()],
  ['before its release', t => t.release()],
  ['after its release', async () => {}],
]

/** From here on, a change comes too late for the build that is under way. */
const FIRST_TOO_LATE = 3

/**
 * Gives nine cases: one for each of the six steps, and a second one for the last three. From
 * "while it is built" on, the build can't take in the change, so it is worth checking both what is
 * told at once and what is told after another full round.
 */
const MOMENTS = STEPS.flatMap(([when], index) => [
  [when, 'what was built', index, false] as const,
  ...(index >= FIRST_TOO_LATE ? [[when, 'that all was built anew', index, true] as const] : []),
])

test.each(MOMENTS)(
  'after features have changed %s, the next iteration knows %s',
  async (_, __, at, isBuiltAnew) => {
    const t = await product((await testProject()).builder)
    await t.choose(listAt(0))
    for (const [index, [, step]] of STEPS.entries()) {
      // Both later lists are approved right after each other, before the step runs. Lives that go
      // back, such as "changed-and-back", so pass through their middle state without a plan or a
      // build having seen it.
      if (index === at) {
        await t.choose(listAt(1))
        await t.choose(listAt(2))
      }
      await step(t)
    }
    if (isBuiltAnew) await t.buildAnew()
    await t.mustBeTold()
  },
)

test.each(['before it is built', 'before its release'])(
  'an iteration that is ended by force %s leaves what it has built to the next release',
  async when => {
    const t = await product((await testProject()).builder)
    await t.choose(listAt(0))
    for (const [moment, step] of STEPS) {
      // Stops before the step of that name. For "before it is built" there is a finished plan but
      // no code; for "before its release" the phases are merged and nothing is live.
      if (moment === when) break
      await step(t)
    }
    const { backlog = [] } = await t.mustBeTold()
    const returning = backlog.map(({ source, title, description }) => [source.id, `${title}: ${description}`])
    // Chooses only what the agent was told is open, plus one new feature. In the second case that
    // is Films, Wishes and Blog; what was built before isn't in the list, yet has to go live with
    // the next release.
    await t.choose({ ...Object.fromEntries(returning), late: 'Blog: Of the club' })
    await t.buildAnew()
    await t.mustBeTold()
  },
)

test('what people have skipped isn’t built, and is asked for again', async () => {
  const t = await product((await testProject()).builder)
  const build = async (skipped: string[]) => {
    await t.beginPlan()
    await t.finishPlan()
    await t.begin('build')
    await t.finishBuild(skipped)
    await t.release()
  }
  await t.choose({ pay: 'Pay: At the door', chat: 'Chat: With staff', maps: 'Maps: Of halls' })
  await build(['Chat'])
  expect(t.code.live).toEqual({ pay: 'Pay: At the door', maps: 'Maps: Of halls' })
  // The next plan has it again, beside a change that is skipped.
  await t.choose({ pay: 'Pay: ONLINE by card', chat: 'Chat: With staff', maps: 'Maps: Of halls' })
  // The phase knows this work as "Pay (change)", and the model looks for "Pay". Chat, skipped the
  // first time, is built now, while Pay keeps its old text in the code and returns in the backlog
  // with the new one.
  await build(['Pay', 'Pay (change)'])
  expect(t.code.live).toEqual({ pay: 'Pay: At the door', chat: 'Chat: With staff', maps: 'Maps: Of halls' })
  await t.mustBeTold()
})

test('a phase is built once it is merged, also when the rest of the build never comes', async () => {
  const { builder } = await testProject()
  const t = await product(builder)
  await t.choose(listAt(0))
  await t.beginPlan()
  await t.finishPlan()
  // Merges the phases without ever beginning or finishing the build stage. Nothing is released
  // either, so all that was merged is expected as built, including features like "split" that the
  // second list no longer has.
  await t.mergePhases()
  await t.choose(listAt(1))
  await t.beginPlan()
  await t.finishPlan()
  await t.mergePhases()
  await t.mustBeTold()
})

test('phases that the plan’s own run hands on, before its gate opens by itself, are for the features of that run', async () => {
  const { builder } = await testProject()
  const t = await product(builder)
  await t.choose({ pay: 'Pay: At the door' })
  const run = await t.begin('plan')
  const { drive } = (await builder('POST', `/runs/${run}/drive`, { device: 'ana' })).data
  await t.choose({ pay: 'Pay: ONLINE by card' })
  const phases = [{ number: 1, name: 'Sale', features: ['Pay'] }]
  // Names the run and its drive, so that the phases count as handed on by the plan's own run. That
  // run began with "At the door", and the choice made since must not be taken for what it planned.
  const headers = { 'x-drive': `${run}:${drive.number}` }
  expect(await builder('PUT', `${t.path}/phases`, { phases }, headers)).toMatchObject({ status: 201 })
  await builder('PATCH', `/runs/${run}`, { status: 'needs_review' }, headers)
  await builder('POST', `${t.path}/stages/2/approve`, {})
  await t.begin('build')
  await t.finishBuild()
  await t.release()
  await builder('POST', `${t.path}/iterations`)
  const { inputs } = (await builder('GET', `/runs/${await t.begin('features')}`)).data
  // Written out instead of calling mustBeTold(), because finishPlan() was left out here and the
  // model therefore never learned what was planned.
  expect(inputs).toMatchObject({
    shipped: [{ id: 'pay', description: 'At the door' }],
    backlog: [{ title: 'Pay', description: 'ONLINE by card' }],
  })
})

/** Releases of a product, without what they have to pass: this isn't about that. */
function releasesOf({ builder, house, clock }: Awaited<ReturnType<typeof testProject>>, { path }: Product) {
  // Moves the clock on by a minute (60,000 ms) before each success, so that no two of these
  // releases succeed at the same time.
  const succeed = (id: string) => {
    clock.now = new Date(clock.now.getTime() + 60_000)
    return builder('PATCH', `/deployments/${id}`, { result: 'succeeded' })
  }
  return {
    async deploy(imageTag: string) {
      const { data } = await builder('POST', `${path}/deployments`, { environment: 'test', imageTag })
      // The row is changed in the database after the request and before the success is reported,
      // so the services handle that success as one in production.
      const inProduction = house.db.updateTable('deployments').set({ environment: 'production' })
      await inProduction.where('id', '=', data.id).execute()
      await succeed(data.id)
      return data.id as string
    },
    async rollBack(toDeploymentId: string) {
      const back = await builder('POST', `${path}/environments/production/rollback`, { toDeploymentId })
      expect(await succeed(back.data.id)).toMatchObject({ status: 200 })
    },
  }
}

test.each(['', ' that was deployed once more'])(
  'what a rollback to a release%s has taken away from people is built, and waits for a release',
  async again => {
    const home = await testProject()
    const t = await product(home.builder)
    const { deploy, rollBack } = releasesOf(home, t)
    await t.choose({ pay: 'Pay: At the door' })
    await t.build()
    const released = await deploy('v1')
    await t.release()
    const first = again ? await deploy('v1') : released
    const liveAtFirst = { ...t.code.live }
    await t.choose({ pay: 'Pay: ONLINE by card', chat: 'Chat: With staff' })
    await t.build()
    await deploy('v2')
    await t.release()
    await rollBack(first)
    // release() has set the model to the second version, so it is put back by hand. Expected now:
    // "Pay: At the door" as shipped, and "Pay: ONLINE by card" and Chat as built, with an empty
    // backlog.
    t.code.live = liveAtFirst
    await t.mustBeTold()
  },
)

test.each(['', ', until it is released once more'])(
  'once the first release has given its address back, nothing is live%s',
  async again => {
    const home = await testProject()
    const t = await product(home.builder)
    const { deploy } = releasesOf(home, t)
    await t.choose({ pay: 'Pay: At the door' })
    await t.build()
    const release = await deploy('v1')
    await t.release()
    // So an application says it: there is no earlier release to go back to.
    await home.builder('PATCH', `/deployments/${release}`, { result: 'failed' })
    // Only what is live changes; the code stays. Pay therefore moves from shipped to built, and
    // the second release, where there is one, brings it back.
    t.code.live = {}
    if (again) {
      await deploy('v1')
      await t.release()
    }
    await t.mustBeTold()
  },
)

test('a release of an older version, to which the test environment has gone back, brings only what that has', async () => {
  const home = await testProject()
  const t = await product(home.builder)
  const test = { environment: 'test', imageTag: 'v1' }
  await t.choose({ pay: 'Pay: At the door' })
  await t.build()
  await home.builder('POST', `${t.path}/deployments`, test)
  // Copied before the next build, which writes its features into the same object.
  const builtAtFirst = { ...t.code.features }
  await t.choose({ pay: 'Pay: ONLINE by card', chat: 'Chat: With staff' })
  await t.build()
  await home.builder('POST', `${t.path}/deployments`, { ...test, imageTag: 'v2' })
  await releasesOf(home, t).deploy('v1')
  const { data: deployments } = await home.builder('GET', `${t.path}/deployments`)
  // Each deployment keeps the features the code had when it was made, by their plain names: the
  // change to Pay shows as "Pay". The third is left open here, as what it brings is checked by the
  // comparison at the end.
  expect(deployments).toMatchObject([{ features: ['Pay'] }, { features: ['Pay', 'Chat'] }, {}])
  await t.release()
  t.code.live = builtAtFirst
  await t.mustBeTold()
})

test('a rollback also knows what a release has that came while somebody built the next version, so that nobody could approve it', async () => {
  const home = await testProject()
  const t = await product(home.builder)
  const { deploy, rollBack } = releasesOf(home, t)
  const build = async () => {
    await t.beginPlan()
    await t.finishPlan()
    await t.begin('build')
  }
  await t.choose({ pay: 'Pay: At the door' })
  await build()
  await t.finishBuild()
  await t.begin('release')
  const first = await deploy('v1')
  const builtAtFirst = { ...t.code.features }
  await t.choose({ pay: 'Pay: ONLINE by card', chat: 'Chat: With staff' })
  await build()
  // Stage 4 is the release. Its approval is refused while the build before it is running again, so
  // v1 is in production without any approval that could tell what it has.
  expect(await home.builder('POST', `${t.path}/stages/4/approve`, {})).toMatchObject({ status: 409 })
  await t.finishBuild()
  await deploy('v2')
  await t.release()
  await rollBack(first)
  t.code.live = builtAtFirst
  await t.mustBeTold()
})

test.each(['is released', 'waits for a release'])(
  'what was live when it was chosen is asked for again after a plan that was under way has changed it and %s',
  async end => {
    const t = await product((await testProject()).builder)
    // Only a feature that was left out once has an item in the backlog.
    await t.choose({ pay: '(Pay: At the door)' })
    await t.choose({ pay: 'Pay: At the door' })
    await t.buildAnew()
    await t.choose({ pay: 'Pay: ONLINE by card' })
    await t.beginPlan()
    await t.choose({ pay: 'Pay: At the door' })
    await t.finishPlan()
    await t.begin('build')
    await t.finishBuild()
    // Released, the online version is shipped and "At the door" is in the backlog. Unreleased, "At
    // the door" is both: still live, and asked for again, because the built change would replace
    // it with the next release.
    if (end === 'is released') await t.release()
    await t.mustBeTold()
  },
)

test('what was built and changed again before any release doesn’t count as released', async () => {
  const t = await product((await testProject()).builder)
  const build = async (text: string) => {
    await t.choose({ pay: text })
    await t.beginPlan()
    await t.finishPlan()
    await t.begin('build')
    await t.finishBuild()
  }
  await build('Pay: At the door')
  await t.choose({ pay: 'Pay: By phone' })
  await t.mustBeTold()
  await build('Pay: ONLINE by card')
  await t.choose({ pay: 'Pay: At the door' })
  // The release brings the online version, although "At the door" has been chosen meanwhile. That
  // text was built once but never live, so it has to be in the backlog and not among the shipped
  // features.
  await t.release()
  await t.mustBeTold()
})

test('what people have settled in the backlog stays so until its feature changes', async () => {
  const { builder } = await testProject()
  const t = await product(builder)
  const backlog = async () =>
    (await builder('GET', `${t.path}/backlog`)).data.map(
      ({ title, status }: BacklogItem) => `${title} ${status}`,
    )
  const list = { pay: 'Pay: At the door', chat: '(Chat: With staff)', maps: '(Maps: Of halls)' }
  await t.choose(list)
  // The list comes with Maps before Chat. One item is then dismissed and the other deleted, to see
  // that approving the same list again neither opens the first nor brings back the second.
  const [maps, chat] = (await builder('GET', `${t.path}/backlog`)).data
  await builder('PATCH', `${t.path}/backlog/${chat.id}`, { status: 'dismissed' })
  await builder('DELETE', `${t.path}/backlog/${maps.id}`)
  await t.choose(list)
  expect(await backlog()).toEqual(['Chat dismissed'])
  await t.choose({ ...list, chat: '(Chat: With everybody)' })
  expect(await backlog()).toEqual(['Chat open'])

  // What is live stays in the product when it is left out, and isn't built once more.
  await t.buildAnew()
  await t.choose({ ...list, pay: '(Pay: At the door)', chat: 'Chat: With everybody' })
  // Pay is live with this very text, so leaving it out gives an item that is done already, not an
  // open one. Chat goes from open to scheduled because it is chosen now.
  expect(await backlog()).toEqual(['Pay done', 'Chat scheduled'])
})

/** The plan's work that takes a feature out, as applications send it. Those from before only name the feature. */
const REMOVAL = { 'Chat (change)': 'Chat' }

test.each([
  ['', REMOVAL],
  [', also under the name that it had before', REMOVAL],
  [', also when an application from before has planned it', ['Chat']],
  [', also when it was planned before the services’ update', REMOVAL],
])('what a phase takes out of the product isn’t live any more%s', async (when, takesOut) => {
  const renamed = when.includes('name')
  const { builder, house } = await testProject()
  const t = await product(builder)
  // Stands in for finishPlan(), which can't plan a removal. It sends the built phase back as it
  // came, with the added ones behind it, and returns the names that the built phase had before
  // that request.
  const plan = async (added: object[]) => {
    await t.beginPlan()
    const [, { lastRunId }] = (await builder('GET', `${t.path}/stages`)).data
    await builder('PATCH', `/runs/${lastRunId}`, { status: 'needs_review' })
    await builder('POST', `${t.path}/stages/2/approve`, {})
    const [built] = (await builder('GET', `${t.path}/phases`)).data
    const planned = await builder('PUT', `${t.path}/phases`, { phases: [built, ...added] })
    expect(planned).toMatchObject({ status: 201 })
    return built.features as string[]
  }
  const pay = 'Pay: At the door'
  await t.choose({ pay, chat: 'Chat: With staff' })
  await t.buildAnew()
  if (renamed) {
    await t.choose({ pay, chat: 'Talk: With staff' })
    // While the feature is in the list, the built phase shows its new name. Once it is left out,
    // the phase is read with the name it was built under, which is why the removal below says
    // "Chat" in this case too.
    expect(await plan([])).toEqual(['Pay', 'Talk'])
  }
  await t.choose({ pay, chat: `(${renamed ? 'Talk' : 'Chat'}: With staff)` })
  // The plan calls it as the phase does that has built it.
  const removal = {
    number: 2,
    name: 'Less',
    features: ['Chat (change)'],
    takesOut,
  }
  expect(await plan([removal])).toEqual(['Pay', 'Chat'])
  if (when.includes('update')) {
    // Puts the removal into the stored phase by name and without ids, then runs the migration on
    // it. The result has to be the same as for a phase planned with ids from the start.
    const effect = JSON.stringify({ ids: {}, brings: [], takesOut: ['Chat'] })
    await house.db.updateTable('phases').set({ effect }).where('number', '=', 2).execute()
    await house.db.transaction().execute(tx => takenOutById.up(tx, {} as never))
  }
  await t.begin('build')
  await t.finishBuild()
  await t.release()
  await builder('POST', `${t.path}/iterations`)
  const { inputs } = (await builder('GET', `/runs/${await t.begin('features')}`)).data
  // The model still has Chat in the code, as it knows no removals, so the expectation is written
  // out. Lists have to match in length, so Chat may be neither shipped nor built.
  expect(inputs).toMatchObject({ shipped: [{ id: 'pay' }], built: [] })
})

test.each([
  ['plan', ['features', 'implementation', 'deploy_production']],
  ['build', ['features', 'deploy_production']],
])(
  'without a stage for the %s, a change behind the first build waits for the next iteration',
  async (_, kinds) => {
    const { builder } = await testProject()
    const t = await product(builder, kinds)
    const hasBuild = kinds.includes('implementation')
    await t.choose({ pay: 'Pay: At the door' })
    await t.beginPlan()
    await t.finishPlan()
    if (hasBuild) await t.begin('build')
    await (hasBuild ? t.finishBuild() : t.mergePhases())
    await t.release()
    await t.choose({ pay: 'Pay: ONLINE by card' })
    // Somebody has only findings mended.
    if (hasBuild) {
      // No new plan is begun, so the model still holds "At the door" as planned. A second build
      // and release must not make the services believe that the change to Pay is in the product.
      await t.begin('build')
      await t.finishBuild()
      await t.release()
    }
    await t.mustBeTold()
  },
)

test('a new plan that is given up leaves the earlier one as it was: for the features of then', async () => {
  const { builder } = await testProject()
  const t = await product(builder)
  await t.choose({ pay: 'Pay: At the door' })
  await t.beginPlan()
  const [, plan] = (await builder('GET', `${t.path}/stages`)).data
  await builder('PATCH', `/runs/${plan.lastRunId}`, { status: 'needs_review' })
  await t.choose({ pay: 'Pay: ONLINE by card' })
  // Uses begin() and not beginPlan(), so the model keeps the features of the first plan. After the
  // release, "At the door" is expected as shipped and "ONLINE by card" in the backlog.
  await builder('POST', `/runs/${await t.begin('plan')}/cancel`)
  await t.finishPlan()
  await t.begin('build')
  await t.finishBuild()
  await t.release()
  await t.mustBeTold()
})

test('an approval is refused as long as it hasn’t seen the newest edit', async () => {
  const { builder, review, finish, approve, project } = await testProject()
  await finish(1)
  const run = await review(2)
  const write = async (text: string) => {
    const chunk = { stream: 'system', text, ts: '2030-01-07T09:00:00.000001Z' }
    return (await builder('POST', `/runs/${run}/logs`, { chunks: [chunk] })).data.lastSeq as number
  }
  const edit = () => write(`${EDIT_LINE},"decision":{}}`)
  // If the first edit is line n, the second is n + 1. An approval that has seen only n is refused.
  const seen = await edit()
  await edit()
  expect(await approve(2, { seenLines: { [run]: seen } })).toMatchObject({ error: { code: 'conflict' } })
  // This becomes line n + 2, behind the newest edit. Since it is no edit, an approval that has
  // seen n + 1 still goes through, and the gate keeps that number.
  await write('plovin:git What git has done is no edit.')

  expect(await approve(2, { seenLines: { [run]: seen + 1 } })).toMatchObject({ status: 200 })
  expect((await project()).stages[1].gate.seenLines).toEqual({ [run]: seen + 1 })
})

test('a gate that opens by itself has seen the edits of all runs so far, and none that come later', async () => {
  const content = JSON.stringify({
    apiVersion: 'plovin/v1',
    spec: { kind: 'linear', stages: [{ ...STANDARD[1], gate: 'auto' }] },
  })
  const { builder, run, project } = await testProject({ pipelineFile: { content } })
  const edit = (id: string) => {
    const chunk = {
      stream: 'system',
      text: `${EDIT_LINE},"decision":{}}`,
      ts: new Date().toISOString(),
    }
    return builder('POST', `/runs/${id}/logs`, { chunks: [chunk] })
  }
  // This run waits with a reason to hold it, so its first edit comes in while the gate is still
  // shut. The second run has no such reason and opens it; the edit written after that must not
  // raise the number for the held run from 1 to 2.
  const held = await run(1)
  await builder('PATCH', `/runs/${held}`, { status: 'needs_review', holdReasons: ['Look at it.'] })
  await edit(held)
  const second = await run(1)
  await builder('PATCH', `/runs/${second}`, { status: 'needs_review' })
  await edit(held)
  expect((await project()).stages[0]).toMatchObject({
    status: 'done',
    gate: { seenLines: { [held]: 1, [second]: 0 } },
  })
})
