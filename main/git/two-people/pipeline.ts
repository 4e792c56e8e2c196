// What the services know of a round's project: which stage is at work, and what was approved.

import type { PhaseTarget } from '../phase-branches/records'
import type { GitProject } from '../stage-branches/records'

/** Each stage's documents have a folder of their own. The third stage is built in phases. */
const STAGES = [
  { kind: 'visual_identity', name: 'Identity', folder: '.vask/identity/' },
  { kind: 'screen_flow', name: 'Screens', folder: '.vask/design/' },
  { kind: 'implementation', name: 'Build', folder: 'src/' },
  { kind: 'testing', name: 'Tests', folder: 'src/' },
] as const

const PHASES = ['Basics', 'Orders']

export interface Phase {
  number: number
  name: string
  hasBegun: boolean
  merged: { commit: string; isPublished: boolean } | null
}

/** What is worked on: a stage, or a phase of one. */
export interface Unit {
  stage: number
  branch: string
  /** Where its files are. */
  folder: string
  phase: Phase | null
  /** The stage was sent back, and nobody has worked on it since. */
  isSentBack: boolean
}

export class Pipeline {
  readonly project: GitProject
  private phases: Phase[] = []
  /** The number of the stage that was sent back, until somebody works on it again. */
  private sentBack: number | null = null

  constructor(id: string) {
    this.project = { id, facts: { branch: 'main' }, stages: [] }
    this.begin()
  }

  /** An iteration begins: its phases have the same numbers and names as those before. */
  private begin(): void {
    this.project.stages = STAGES.map(({ kind, name }, index) => ({
      number: index + 1,
      name,
      kind,
      status: 'not_started',
      artifactName: '',
      gate: { approvedAt: null },
    }))
    this.phases = PHASES.map((name, index) => ({ number: index + 1, name, hasBegun: false, merged: null }))
  }

  /** What is worked on now. */
  unit(): Unit {
    const stage = this.project.stages.find(({ status }) => status !== 'done')
    if (!stage) {
      this.begin()
      return this.unit()
    }
    const { folder, kind, name } = STAGES[stage.number - 1]!
    const phase = (kind === 'implementation' && this.phases.find(({ merged }) => !merged)) || null
    const slug = phase ? `phase-${phase.number}-${phase.name}` : name
    return {
      stage: stage.number,
      branch: `plovin/stage-0${stage.number}-${slug.toLowerCase()}`,
      folder,
      phase,
      isSentBack: stage.number === this.sentBack,
    }
  }

  /** Somebody has worked on what is worked on now. */
  goOn(): void {
    this.sentBack = null
  }

  approve({ stage: number }: Unit, approvedAt: string, commits: string[] | null): void {
    // The stage with phases is done when all of them are.
    if (STAGES[number - 1]!.kind === 'implementation' && this.phases.some(({ merged }) => !merged)) return
    const stage = this.project.stages[number - 1]!
    stage.status = 'done'
    stage.gate = { approvedAt, commits }
  }

  /** Sends the work back to the stage that was approved last. Gives its name, or null when there is none to send it to. */
  sendBack(): string | null {
    const stage = this.project.stages.findLast(({ status }) => status === 'done')
    if (!stage || stage.kind === 'implementation') return null
    stage.status = 'running'
    stage.gate = { approvedAt: null, commits: null }
    this.sentBack = stage.number
    return stage.name
  }

  /** A phase as the application gets it from the services. */
  targetOf({ number, name, hasBegun }: Phase): PhaseTarget['phase'] {
    const earlierPhases = this.phases.flatMap(({ merged, ...phase }) =>
      merged ? { number: phase.number, name: phase.name, ...merged } : [],
    )
    return { number, name, isNew: !hasBegun, earlierPhases }
  }
}
