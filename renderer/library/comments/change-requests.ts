/** Sends comments on an artifact back to the stage that made it, which then works once more, with them as its feedback. */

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

/** How the stages that take feedback get it. What the others make is changed on their own screens. */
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
    // The user's own logo has to be kept expressly, or the agent would draw others in its place.
    const keptKit = kit && {
      ...kit,
      logo: kit.logo && ({ keep: true } as const),
      logoDark: kit.logoDark && ({ keep: true } as const),
    }
    return generate(projectId, { brief, kit: keptKit, feedback, scope: 'all' })
  },
  screen_flow: (projectId, feedback) => window.plovin!.stage04.generate(projectId, { kind: 'all', feedback }),
  phase_breakdown: (projectId, feedback) => window.plovin!.stage05.generate(projectId, feedback),
} satisfies Record<KindsThatMake<'documents'>, Request>

/** Sends the feedback, and answers what the stage says to it. */
export async function sendTo(
  projectId: string,
  stage: Pick<Stage, 'number' | 'kind'>,
  { fileName }: Pick<Artifact, 'fileName'>,
  feedback: string,
): Promise<Result<unknown>> {
  const request = FEEDBACK_KINDS[kindOf(stage)!]
  if (request) return request(projectId, feedback, fileName)
  return { ok: false, error: { code: 'open_stage', message: openStageText(stage, fileName) } }
}

const openStageText = ({ number }: Pick<Stage, 'number'>, fileName: string) =>
  `Open stage ${pad2(number)} to ask for changes to ${fileName}.`

const LOADING = 'Loading the stage’s runs…'

/** Why the stage takes no change request for this artifact now. Null when it does. */
function unavailable(
  stage: Pick<Stage, 'number' | 'kind' | 'status' | 'waitsFor'>,
  { fileName, approval }: Pick<Artifact, 'fileName' | 'approval'>,
): string | null {
  if (!FEEDBACK_KINDS[kindOf(stage)!]) return openStageText(stage, fileName)
  const heldReason = whyHeld(stage)
  if (heldReason) return heldReason
  if (approval === 'approved') return `${fileName} is approved: upload a corrected version to change it.`
  if (stage.status === 'needs_review' && approval === 'pending') return null
  return `Change requests go to a stage in review; stage ${pad2(stage.number)} isn’t.`
}

/** Where comments on the artifact can be sent. Null when the stage that made it isn't known. */
export function useArtifactChangeRequest(
  projectId: string,
  stage: Stage | null,
  artifact: Artifact,
): ChangeRequest | null {
  const stageNumber = stage?.number ?? 0
  const refreshKey = `${stage?.currentRunId} ${stage?.status}`
  const runs = useApi(
    'pipeline.listStageRuns',
    stage && (() => window.plovin!.pipeline.listStageRuns(projectId, stageNumber)),
    [projectId, stageNumber],
    { asOf: refreshKey },
  )

  // The brainstorm is discussed in the same run that writes it. That run counts as running, also while it waits for the
  // user, so only the stage's own view tells whether it takes feedback.
  const isBrainstorm = stage !== null && kindOf(stage) === 'premise' && artifact.fileName === BRAINSTORM
  const { data: talk } = useGlance('stage01.talk', () => window.plovin!.stage01, {
    extract: view => ({ phase: view.phase, isWorking: view.working !== null }),
    projectId: isBrainstorm ? projectId : null,
    asOf: refreshKey,
  })
  if (!stage) return null

  const runNumbers = runs.data?.map(run => run.number) ?? []
  const newestRun = runNumbers.length ? Math.max(...runNumbers) : null
  const whyUnavailable = () => {
    if (!isBrainstorm) return unavailable(stage, artifact)
    if (!talk) return LOADING
    if (talk.isWorking) return whyHeld({ number: stageNumber, status: 'running' })
    return talk.phase === 'brainstorm_review' ? null : 'Available while the brainstorm is in review.'
  }

  return {
    projectId,
    stageNumber,
    // Feedback on the brainstorm is taken up by the newest run itself, and not by the next one.
    afterRun: isBrainstorm && newestRun !== null ? newestRun - 1 : newestRun,
    async send(feedback) {
      const answer = await sendTo(projectId, stage, artifact, feedback)
      return answer.ok || answer.error
    },
    // Until the runs are loaded, an old one could be mistaken for the one that takes the request up.
    unavailable: whyUnavailable() ?? (runs.data ? null : (runs.error ?? LOADING)),
  }
}
