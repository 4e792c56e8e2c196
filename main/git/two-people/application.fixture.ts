// One person's application, as far as it works on a repository, in a process of its own, so that a test can end it the hard
// way. It does what the test orders, with the calls that the stages make, and keeps nothing else.

import type { OwnCommit } from '../../../common/own-work'
import { loadConfig, setConfig } from '../../core/config'
import type { Env } from '../../core/platform'
import { hold } from '../checkout/hold'
import { lockedGit } from '../checkout/queue'
import { type Checkout, type Repositories, setRepositories } from '../checkout-types'
import { fetch } from '../commands/fetch'
import { messageOf } from '../commands/git-error'
import { commitPhase, phaseUnpushed, pushPhase } from '../phase-branches/commit'
import { enterPhase } from '../phase-branches/enter'
import { mergePhaseLocally, settleMergedPhase } from '../phase-branches/merge'
import { noteApproved, ownWork } from '../phase-branches/own-work'
import type { PhaseTarget } from '../phase-branches/records'
import { approved } from '../stage-branches/approved'
import { commitStage } from '../stage-branches/commit'
import { mergeStage } from '../stage-branches/merge'
import { note, noteOf } from '../stage-branches/notes'
import { publishApproved } from '../stage-branches/publish'
import type { GitProject, StageTarget } from '../stage-branches/records'
import { describe } from '../stage-branches/state'
import { type Change, writeChange } from './change'

/** What the services know of the project, and whose clone it is about. */
export interface Place {
  project: GitProject
  checkout: Checkout
  /** The stage's number. */
  stage: number
  phase?: PhaseTarget['phase']
}

/** What an approval names: the commits that the user was shown, and those that the services keep. */
export interface Named {
  shown: OwnCommit[]
  commits: string[] | null
}

const checkouts = new Map<string, Checkout>()

setConfig(loadConfig({ PLOVIN_SHELL_ENV: 'inherit' }))
setRepositories({
  getDefaults: async () => ({ branchPattern: '', deleteBranchAfterMerge: false }),
  findCheckout: async (projectId: string) => checkouts.get(projectId) ?? null,
  githubRepo: () => null,
  remoteEnv: async (_: string, env: Env) => env,
  remoteSettings: async () => ({}),
} as unknown as Repositories)

const targetOf = ({ project, checkout, stage: number, phase }: Place): StageTarget | PhaseTarget => {
  const stage = project.stages.find(stage => stage.number === number)
  if (!stage) throw new Error(`There is no stage ${number}.`)
  return { project, stage, checkout, ...(phase && { phase }) }
}

const phaseOf = (place: Place) => targetOf(place) as PhaseTarget

/** The orders that a test can give. Each answers what the screens would show. */
const orders = {
  /** An agent writes a change, and it is committed. Answers what the user is told. */
  work(place: Place, change: Change) {
    const target = targetOf(place)
    const paths = [change.file]
    return hold(target, {}, async tree => {
      const warning = tree.warning ?? noteOf(place.project.id, place.stage).error
      await tree.guard('beside the work', async () => writeChange(tree.path, change), paths)
      if ('phase' in target) {
        const { pushError } = await commitPhase(target, { subject: change.line })
        return { told: pushError ?? warning }
      }
      const isTesting = target.stage.kind === 'testing'
      await commitStage(target, { subject: change.line }, isTesting ? { paths } : {})
      return { told: noteOf(place.project.id, place.stage).error ?? warning }
    })
  },

  /** The user looks at what waits for approval, and approves it. The test keeps that as the services do. */
  async name(place: Place): Promise<Named> {
    const target = targetOf(place)
    const shown = await ownWork(target, { shouldFetch: true })
    return { shown, commits: 'phase' in target ? null : await noteApproved(target, shown) }
  },

  /** Answers what the user reads then: why it has failed, or what is left for them to do. Null: nothing. */
  async merge(place: Place): Promise<string | null> {
    const failure = await mergeStage(targetOf(place))
    return failure ?? noteOf(place.project.id, place.stage).error
  },

  /** What others have pushed to a phase's branch is joined before anybody approves the phase. */
  async seePhase(place: Place) {
    await lockedGit(place.checkout, fetch)
    await enterPhase(phaseOf(place))
    return (await phaseUnpushed(phaseOf(place))).head
  },

  pushPhase: (place: Place) => pushPhase(phaseOf(place)),
  mergePhase: (place: Place, head: string | null) => mergePhaseLocally(phaseOf(place), { head }),
  /** The phase's pull request was merged on the remote. */
  settlePhase: (place: Place) => settleMergedPhase(phaseOf(place)),

  /** Takes up what was approved and isn't on the remote, as after a start, or when the user clicks on "Retry". Answers what is told. */
  async takeUp({ project, checkout }: Omit<Place, 'stage'>): Promise<string[]> {
    for (const stage of project.stages.filter(approved)) {
      const target = { project, stage, checkout }
      note(target, { error: null })
      const { merged, unpushed } = await describe(project, stage)
      if (!merged) await mergeStage(target)
      else if (unpushed !== 0) await publishApproved(project)
    }
    return project.stages.filter(approved).flatMap(({ number }) => noteOf(project.id, number).error ?? [])
  },
}

export type Orders = typeof orders

export interface Order {
  name: keyof Orders
  place: Place
  more: unknown[]
  env: Record<string, string>
}

process.on('message', async ({ name, place, more, env }: Order) => {
  Object.assign(process.env, env)
  checkouts.set(place.project.id, place.checkout)
  const order = orders[name] as (place: Place, ...more: unknown[]) => Promise<unknown>
  // Whoever is asked something always answers: a failure is told like the rest.
  const answer = await order(place, ...more).then(
    value => ({ value }),
    error => ({ error: messageOf(error) }),
  )
  process.send?.(answer)
})
