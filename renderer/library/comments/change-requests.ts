/** Comments on what a stage has made, sent back to that stage: it works once more, with them as its feedback. */

import { type KindsThatMake, kindOf } from '../../../common/stage-kinds'
import { whyHeld } from '../../../common/whose-turn'
import type { Result } from '../../../main/core/result'
import type { Artifact, Stage, StageKind } from '../../../main/session/records'
import { useApi } from '../../ui/data'
import { pad2 } from '../../ui/format'
import { useGlance } from '../glance'
import type { ChangeRequest } from './use-comments'

type Request = (projectId: string, feedback: string, fileName: string) => Promise<Result<unknown>>

const BRAINSTORM = 'brainstorm.md'

/** The stages whose agent takes feedback, each in its own way. The others are mended on their own screens. */
const FEEDBACK_KINDS: Partial<Record<StageKind, Request>> = {
  premise: (projectId, feedback, fileName) =>
    fileName === BRAINSTORM
      ? window.plovin!.stage01.reply(projectId, feedback)
      : window.plovin!.stage01.requestChanges(projectId, feedback),
  async features(projectId, feedback) {
    const { state, generate } = window.plovin!.stage02
    const view = await state(projectId)
    return view.ok ? generate(projectId, view.data.inputs, feedback) : view
  },
  async visual_identity(projectId, feedback) {
    const { state, generate } = window.plovin!.stage03
    const view = await state(projectId)
    if (!view.ok) return view
    const { brief, kit } = view.data
    // Without the user's own logo, others would be drawn in its place.
    const kept = kit && {
      ...kit,
      logo: kit.logo && ({ keep: true } as const),
      logoDark: kit.logoDark && ({ keep: true } as const),
    }
    return generate(projectId, { brief, kit: kept, feedback, scope: 'all' })
  },
  screen_flow: (projectId, feedback) => window.plovin!.stage04.generate(projectId, { kind: 'all', feedback }),
  phase_breakdown: (projectId, feedback) => window.plovin!.stage05.generate(projectId, feedback),
} satisfies Record<KindsThatMake<'documents'>, Request>

/** What the stage says to it. */
export async function sendTo(
  projectId: string,
  stage: Pick<Stage, 'number' | 'kind'>,
  { fileName }: Pick<Artifact, 'fileName'>,
  feedback: string,
): Promise<Result<unknown>> {
  const request = FEEDBACK_KINDS[kindOf(stage)!]
  if (request) return request(projectId, feedback, fileName)
  return { ok: false, error: { code: 'open_stage', message: elsewhere(stage, fileName) } }
}

const elsewhere = ({ number }: Pick<Stage, 'number'>, fileName: string) =>
  `Open stage ${pad2(number)} to ask for changes to ${fileName}.`

const LOADING = 'Loading the stage’s runs…'

/** Why nothing can be asked of the stage now. */
function unavailable(
  stage: Pick<Stage, 'number' | 'kind' | 'status' | 'waitsFor'>,
  { fileName, approval }: Pick<Artifact, 'fileName' | 'approval'>,
): string | null {
  if (!FEEDBACK_KINDS[kindOf(stage)!]) return elsewhere(stage, fileName)
  const held = whyHeld(stage)
  if (held) return held
  if (approval === 'approved') return `${fileName} is approved: upload a corrected version to change it.`
  if (stage.status === 'needs_review' && approval === 'pending') return null
  return `Change requests go to a stage in review; stage ${pad2(stage.number)} isn’t.`
}

/** Null: nobody knows the stage that made it. */
export function useArtifactChangeRequest(
  projectId: string,
  stage: Stage | null,
  artifact: Artifact,
): ChangeRequest | null {
  const number = stage?.number ?? 0
  const standing = `${stage?.currentRunId} ${stage?.status}`
  const runs = useApi(
    'pipeline.listStageRuns',
    stage && (() => window.plovin!.pipeline.listStageRuns(projectId, number)),
    [projectId, number],
    { asOf: standing },
  )
  // The brainstorm is talked about in the run that writes it, and which then goes on as "running".
  const isBrainstorm = stage !== null && kindOf(stage) === 'premise' && artifact.fileName === BRAINSTORM
  const { data: talk } = useGlance('stage01.talk', () => window.plovin!.stage01, {
    extract: view => ({ phase: view.phase, isWorking: view.working !== null }),
    projectId: isBrainstorm ? projectId : null,
    asOf: standing,
  })
  if (!stage) return null

  const numbers = runs.data?.map(run => run.number) ?? []
  const newest = numbers.length ? Math.max(...numbers) : null
  const outside = () => {
    if (!isBrainstorm) return unavailable(stage, artifact)
    if (!talk) return LOADING
    if (talk.isWorking) return whyHeld({ number, status: 'running' })
    return talk.phase === 'brainstorm_review' ? null : 'Available while the brainstorm is in review.'
  }
  return {
    projectId,
    stageNumber: number,
    afterRun: isBrainstorm && newest !== null ? newest - 1 : newest,
    async send(feedback) {
      const answer = await sendTo(projectId, stage, artifact, feedback)
      return answer.ok || answer.error
    },
    // Without the runs, an old one would be taken for the one that takes the request up.
    unavailable: outside() ?? (runs.data ? null : (runs.error ?? LOADING)),
  }
}
