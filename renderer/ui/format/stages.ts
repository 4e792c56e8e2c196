/** How stages, runs and projects are worded, and which screen a stage has. */
import { type KindsThatMake, kindOf, STAGE_KINDS, traitsOf } from '../../../common/stage-kinds'
import type {
  Project,
  ProjectCard,
  Run,
  RunStatus,
  Stage,
  StageKind,
  StageStatus,
} from '../../../main/session/records'
import { pad2 } from './numbers'
import { formatDate } from './time'

type StageRef = Parameters<typeof kindOf>[0]

export const hasStageScreen = (stage: StageRef) => traitsOf(kindOf(stage)) !== undefined

/** “06 · Implementation”: a stage of the standard pipeline, for where no project is there to say what it calls its stages. */
export const usualStage = (number: number) =>
  [pad2(number), traitsOf(STAGE_KINDS[number - 1])?.usual.name].filter(Boolean).join(' · ')

/** "03 · Visual identity"; "03" */
export const stageLabel = (number: number, name?: string | null) =>
  name ? `${pad2(number)} · ${name}` : pad2(number)

/** The address of a stage's screen. A stage without a screen of its own leads to the pipeline. */
export const stagePath = (stage: StageRef | null | undefined) =>
  stage && hasStageScreen(stage) ? `/pipeline/stage/${stage.number}` : '/pipeline'

export const firstStagePath = ({ stages }: Pick<Project, 'stages'>) =>
  stagePath(stages.toSorted((a, b) => a.number - b.number)[0])

/** The navigation state with which a stage's screen is opened so that it starts the stage at once. */
export const AUTO_START = { autoStart: true } as const
export const wantsAutoStart = (state: unknown) =>
  (state as Partial<typeof AUTO_START> | null)?.autoStart === true

export const STATUS_PHRASE: Record<StageStatus | 'interrupted', string> = {
  not_started: 'not started',
  queued: 'queued',
  running: 'in progress',
  needs_review: 'needs review',
  done: 'done',
  failed: 'failed',
  interrupted: 'interrupted',
}

export const RUN_STATUS_PHRASE: Record<RunStatus | 'interrupted', string> = {
  queued: 'queued',
  running: 'running',
  needs_review: 'waiting for review',
  done: 'finished',
  failed: 'failed',
  interrupted: 'interrupted',
  canceled: 'canceled',
}

interface Output {
  label: string
  kind: 'repo' | 'url'
}
/** What some stages hand over in place of a file. */
export const NON_FILE_OUTPUT: Partial<Record<StageKind, Output>> = {
  implementation: { label: 'repository', kind: 'repo' },
  deploy_test: { label: 'test URL', kind: 'url' },
  deploy_production: { label: 'production URL', kind: 'url' },
} satisfies Record<KindsThatMake<'code' | 'deployment'>, Output>

/** What has to happen before each kind of stage is approved, as the end of a sentence. */
export const APPROVAL_RULE: Record<StageKind, string> = {
  premise: 'you approve SPEC.md',
  features: 'you approve the features to include',
  visual_identity: 'you pick a direction and approve it',
  screen_flow: 'you approve; feature coverage is 100 % or gaps are acknowledged',
  phase_breakdown: 'you approve; unconfirmed assumptions are sent back',
  implementation: 'you approve each phase PR',
  testing: 'every check passes, or findings are dismissed with a reason',
  deploy_test: 'the test deployment succeeds and you approve',
  validation: 'every requirement is verified and you approve',
  deploy_production: 'pre-flight passes and you type DEPLOY',
}

/** How a finished project is called. Some pipelines end before production: those are only "Done". */
export const endOf = (last: { kind?: StageKind | null } | undefined) =>
  !last?.kind || last.kind === 'deploy_production' ? 'In production' : 'Done'

export function cardStageLabel(
  card: Pick<
    ProjectCard,
    'state' | 'stageCount' | 'stageStatuses' | 'currentStage' | 'currentStageName' | 'activity'
  >,
) {
  const total = card.stageCount || card.stageStatuses.length
  if (card.state === 'in_production') {
    return `Stage ${total} of ${total} · ${endOf({ kind: card.activity?.stageKind })}`
  }
  return [`Stage ${card.currentStage} of ${total}`, card.currentStageName].filter(Boolean).join(' · ')
}

export const stageWhen = (stage: Pick<Stage, 'status' | 'lastRunAt'>) =>
  stage.status === 'running' ? 'now' : formatDate(stage.lastRunAt)

export const runIsActive = (run: Pick<Run, 'status'> | null | undefined) =>
  run?.status === 'queued' || run?.status === 'running'

/** "owner/name" of a repository's address; any other text as it is. */
export function shortRepo(repository: string) {
  const text = repository.trim()
  const path = /^(?:git@[^:/]+:|https?:\/\/[^/]+\/)(.*)$/i.exec(text)?.[1]
  return path?.replace(/\/$/, '').replace(/\.git$/, '') ?? text
}
