// Reads how the stages of a project stand on this computer: their state in memory, and their git branches.

import { kindOf, STAGE_KINDS } from '../../../../common/stage-kinds'
import type { StageView } from '../../../core/bridge/stage-view'
import { state as branchState } from '../../../git'
import { driverOf } from '../../../pipeline'
import { getProject } from '../../../session'
import type { StageKind } from '../../../session/records'
import { type SupportArgs, type SupportCall, SupportToolError, type TextBlock } from '../tool'
import { checkAborted, givenArgs, projectIdOf } from './arguments'
import { cut, jsonBlocks } from './results'

interface StageInMemory {
  kind: StageKind
  state: StageView
}

/** The stages of a project that are in memory. One whose state can't be read is left out, so that the others can be seen. */
function peekAll(projectId: string): StageInMemory[] {
  return STAGE_KINDS.flatMap(kind => {
    try {
      const state = driverOf(kind)?.peek(projectId)
      return state?.stage ? [{ kind, state }] : []
    } catch {
      return []
    }
  })
}

const notFound = (message: string) => new SupportToolError('not_found', message)

export function stageState(args: SupportArgs): TextBlock[] {
  const projectId = projectIdOf(args)
  const { stage: number } = givenArgs<{ stage?: number }>(args)
  const inMemory = peekAll(projectId)
  if (number === undefined) {
    return jsonBlocks({
      projectId,
      inMemory: inMemory.map(summaryOf),
      note: inMemory.length
        ? 'Pass stage: <number> for one stage’s full state.'
        : 'No stage of this project is in memory on this computer (no stage screen was opened since the app started).',
    })
  }
  const stageInMemory = inMemory.find(({ state }) => state.stage.number === number)
  if (!stageInMemory) {
    const numbersInMemory = inMemory.map(({ state }) => state.stage.number).join(', ')
    const hint = numbersInMemory && ` (in memory: ${numbersInMemory})`
    throw notFound(
      `Stage ${number} of this project isn’t in memory on this computer${hint}. It loads when its screen opens.`,
    )
  }
  return jsonBlocks(
    { projectId, ...stageInMemory },
    'the state is shortened; logs_tail and the pipeline tools have the rest',
  )
}

function summaryOf({ kind, state }: StageInMemory) {
  const { stage, run, working, phase, error } = state as StageView & { phase?: unknown; error?: unknown }
  const work = working && JSON.stringify(working)
  return {
    kind,
    stage: { number: stage.number, name: stage.name, status: stage.status, stale: stage.stale ?? false },
    phase: typeof phase === 'string' ? phase : null,
    run: run && {
      id: run.id,
      number: run.number,
      status: run.status,
      startedAt: run.startedAt ?? null,
      finishedAt: run.finishedAt ?? null,
    },
    working: work && work.length > 300 ? cut(work, 300, () => '…') : (working ?? null),
    error: typeof error === 'string' ? cut(error, 500) : null,
  }
}

export async function stageGitState(args: SupportArgs, { signal }: SupportCall): Promise<TextBlock[]> {
  const projectId = projectIdOf(args)
  const { stage: number } = givenArgs<{ stage?: number }>(args)
  const project = await getProject(projectId)
  if (!project.ok) {
    const { code, message } = project.error
    throw new SupportToolError(code === 'not_found' ? code : 'internal_error', `${code}: ${message}`)
  }
  const numbers = project.data.stages
    .map(stage => stage.number)
    .filter(each => number === undefined || each === number)
  if (!numbers.length) {
    throw notFound(number ? `This project has no stage ${number}.` : 'This project has no stages.')
  }
  const stages: unknown[] = []
  for (const stageNumber of numbers) {
    checkAborted(signal)
    const state = await branchState(projectId, stageNumber)
    stages.push(state.ok ? state.data : { stageNumber, error: state.error })
  }
  return jsonBlocks({ projectId, stages })
}

/** The kind of the stage with this number. Null when it can't be found out. */
export async function stageKindOf(projectId: string | null, number: number): Promise<StageKind | null> {
  if (!projectId) return null
  const stageInMemory = peekAll(projectId).find(({ state }) => state.stage.number === number)
  if (stageInMemory) return stageInMemory.kind
  const project = await getProject(projectId)
  const stage = project.ok && project.data.stages.find(each => each.number === number)
  return stage ? kindOf(stage) : null
}
