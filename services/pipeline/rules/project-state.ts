// A project with its stages, as the rules see it. The rules of this folder take such a record and answer how things
// go on from there; they load and store nothing.

import type { Selectable } from 'kysely'
import type { SeenLines } from '../../../common/edits'
import { makes } from '../../../common/stage-kinds'
import type { WayOn } from '../../../common/way-on'
import type {
  ArtifactVersionRef,
  LoopReturn,
  PipelineFileSync,
  ProjectLoop,
  ReturnOrigin,
  Run,
  RunInputs,
  Stage,
} from '../../../main/session/records'
import type { PipelineTables } from '../tables'

/** A row whose JSON has been read. */
type Read<Row, Json> = Omit<Row, keyof Json> & Json

export type StageState = Read<
  PipelineTables['stages'],
  {
    tools: string[]
    gate_reasons: string[]
    loop_return: LoopReturn | null
    approved_commits: string[] | null
    seen_lines: SeenLines | null
  }
>

/** Without the two columns that only lists of projects need. */
export type ProjectState = Read<
  Omit<PipelineTables['projects'], 'card' | 'changes'>,
  { loop: ProjectLoop | null; pipeline_file: PipelineFileSync | null }
> & { stages: StageState[] }

/** A stage with what only its newest run tells: what it waits for, which computer works on it, and why it has come to nothing. */
export type StageWithRun = StageState & Pick<Stage, 'waitsFor' | 'device' | 'halt'>
export type ProjectWithRuns = ProjectState & { stages: StageWithRun[] }

export type RunState = Read<
  Selectable<PipelineTables['runs']>,
  {
    inputs: RunInputs
    error: Run['error']
    cost: Run['cost']
    outputs: ArtifactVersionRef[]
    hold_reasons: string[]
  }
> & {
  /** For how long nothing was heard of the computer that works on the run. */
  quiet_ms: number | null
}

/** What the rules answer: the changed project, and what has to be done besides storing it. */
export interface Outcome {
  project: ProjectState
  todo: Todo[]
}

export type Todo =
  | { do: 'queue run'; stage: number; returned?: ReturnOrigin; attempt?: number }
  /** The run's gate opened by itself: what it made counts as approved. */
  | { do: 'accept run'; run: string }
  /** Cancels the runs of these stages that haven't been approved or ended: the stages start over. */
  | { do: 'cancel runs'; stages: number[] }
  | { do: 'send run back'; run: string; to: string }
  | { do: 'create fix tasks'; run: string }
  | { do: 'offer test deployment'; stage: number }
  /** What was planned is in the code. */
  | { do: 'finish build' }
  | { do: 'ship iteration' }

/** Why the rules don't allow something: a code for clients, and a sentence for people. */
export interface RuleRefusal {
  code: string
  message: string
  /** Which screen a client can offer, where the user can change that. */
  way?: WayOn
}

export const outcome = (project: ProjectState, ...todo: Todo[]): Outcome => ({ project, todo })

export const stageOf = (project: ProjectState, number: number) =>
  project.stages.find(stage => stage.number === number)

/** The project with changes in those of its stages that `which` picks. */
export function changeStages(
  project: ProjectState,
  which: (stage: StageState) => boolean,
  change: (stage: StageState) => Partial<StageState>,
): ProjectState {
  return {
    ...project,
    stages: project.stages.map(stage => (which(stage) ? { ...stage, ...change(stage) } : stage)),
  }
}

export const changeStage = (project: ProjectState, number: number, change: Partial<StageState>) =>
  changeStages(
    project,
    stage => stage.number === number,
    () => change,
  )

/**
 * A stage that begins anew. It must not keep an approval: what isn't done but has a time of approval counts as
 * approved when branches are merged.
 */
export const NOT_STARTED = {
  status: 'not_started',
  approved_at: null,
  approved_by: null,
  approved_commits: null,
  seen_lines: null,
  gate_reasons: [],
  // 1: something that its result was made from has changed since.
  stale: 0,
  // An earlier iteration, when its result comes from that.
  carried_from: null,
} satisfies Partial<StageState>

/** A stage that begins anew, and whose last run says nothing about it any more. */
export const STARTED_OVER = { ...NOT_STARTED, last_run_id: null } satisfies Partial<StageState>

/** Whether the stage was done before, and is back in review because somebody has edited what it made. */
export const isReopened = (stage: StageState) => stage.status === 'needs_review' && stage.approved_at !== null

export const isDeployment = (stage: StageState) => makes(stage.kind, 'deployment')
