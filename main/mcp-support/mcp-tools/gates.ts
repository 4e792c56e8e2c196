// Lets other programs ask for the approval of a stage. The user is asked in a dialog that says what exactly is up for approval, and
// their click approves that and nothing newer.

import { z } from 'zod'
import { plural } from '../../../common/amounts'
import { CONFIRM_WORD } from '../../../common/deployments'
import { traitsOf } from '../../../common/stage-kinds'
import { fail, ok, type Result } from '../../core/result'
import { driverOf } from '../../pipeline'
import { getProject } from '../../session'
import { pad2 } from '../../stages/common/record'
import { approvalQuestion, clip, type StageAt, stageIn, type UpForApproval, upForApproval } from '../../team'
import { getPrefs } from '../mcp-server/prefs'
import { confirmDestructive } from './confirm'
import { projectId, stageNumber } from './fields'
import { type Call, registerAll, tool } from './tool'

const approval = z.object({
  projectId,
  stage: stageNumber,
  note: z.string().optional(),
  acknowledgeGaps: z.boolean().optional(),
  acknowledge: z.boolean().optional(),
  phase: z.int().optional(),
  continueNext: z.boolean().optional(),
  confirmation: z.string().optional().describe(`Stage 10: must be ${CONFIRM_WORD}`),
})

type Approval = z.output<typeof approval>

/** A stage that waits for approval. */
interface Gate {
  stage: StageAt
  /** What the user approves, with the mark that leads to exactly this version. */
  shown: UpForApproval
  /** What isn't done, and is accepted all the same: "2 assumptions aren’t confirmed". Null when all is done. */
  openPoints: string | null
  /** It is kept as the user's own words, so it isn't longer than the dialog shows. */
  note?: string
}

const LONGEST_NOTE = 300

/** Two kinds of stages can be approved although something isn't done. The request then has to set `option`. */
const ACCEPTABLE_GAPS = {
  screen_flow: {
    code: 'gaps_unacknowledged',
    option: 'acknowledgeGaps',
    count: (id: string) => driverOf('screen_flow')?.peek(id)?.gaps.length,
    tell: (count: number) => `${plural(count, 'feature isn’t', 'features aren’t')} fully covered`,
  },
  phase_breakdown: {
    code: 'assumptions_unconfirmed',
    option: 'acknowledge',
    count: (id: string) =>
      driverOf('phase_breakdown')
        ?.peek(id)
        ?.plan?.assumptions.filter(({ confirmed }) => !confirmed).length,
    tell: (count: number) => `${plural(count, 'assumption isn’t', 'assumptions aren’t')} confirmed`,
  },
} as const

/** Finds out what the dialog has to say. Whatever the stage itself would refuse after the click is refused here already. */
async function readGate(request: Approval): Promise<Result<Gate>> {
  const project = await getProject(request.projectId)
  if (!project.ok) return project
  const stage = stageIn(project.data, request.stage)
  if (!stage || !driverOf(stage.kind)?.approveShown) {
    return fail('validation_failed', `Stage ${pad2(request.stage)} has no approval from MCP.`)
  }
  const { kind } = stage
  if (kind === 'deploy_production' && (request.confirmation ?? CONFIRM_WORD) !== CONFIRM_WORD) {
    return fail('validation_failed', `Type ${CONFIRM_WORD} to confirm a production release.`)
  }

  const shown = await upForApproval(stage)
  if (!shown.ok) return shown
  const release = kind === 'deploy_production' ? driverOf(kind)?.peek(request.projectId) : null
  if (release?.phase === 'setup') {
    return fail('setup_required', release.blockers[0] ?? 'Set up production first.')
  }
  const { phase } = shown.data
  if (phase !== undefined && request.phase !== undefined && request.phase !== phase) {
    return fail('invalid_state', `Phase ${phase} is the one under review.`)
  }

  const gaps = kind === 'screen_flow' || kind === 'phase_breakdown' ? ACCEPTABLE_GAPS[kind] : null
  const count = gaps?.count(request.projectId)
  const openPoints = gaps && count ? gaps.tell(count) : null
  if (gaps && openPoints && !request[gaps.option]) {
    return fail(gaps.code, `${openPoints}. Set ${gaps.option} to approve anyway.`)
  }

  const note = (traitsOf(kind)?.keepsNote && clip(request.note, LONGEST_NOTE)) || undefined
  return ok({ stage, shown: shown.data, openPoints, note })
}

function questionOf({ stage, shown, openPoints, note }: Gate, { continueNext }: Approval) {
  const { projectName, subject } = shown
  const { title, detail } = approvalQuestion(stage, shown, continueNext)
  if (stage.kind === 'deploy_production') {
    return {
      title: `Deploy ${projectName} to production?`,
      detail: `This starts a production release of ${projectName}: ${subject}. Type-confirm in the tool is ${CONFIRM_WORD}; this dialog is the human gate.`,
    }
  }
  const acceptance = openPoints ? ` ${openPoints}: you accept that.` : ''
  const noteText = note ? ` Your note: “${note}”` : ''
  return { title, detail: `${detail}${acceptance}${noteText}` }
}

async function approveStage(request: Approval, call: Call): Promise<Result<unknown>> {
  if (!getPrefs().allowApprovals) {
    return fail('approvals_disabled', 'Approvals from MCP are off. Turn them on in Settings › MCP server.')
  }
  const gate = await confirmDestructive(
    'approve_stage',
    call,
    () => readGate(request),
    gateNow => questionOf(gateNow, request),
  )
  return gate.ok ? runApprove(gate.data, request) : gate
}

const runApprove = ({ shown, openPoints, note }: Gate, { continueNext, confirmation }: Approval) =>
  shown.approve({ note, acknowledge: openPoints !== null, continueNext, confirmation })

export const registerGateTools = registerAll(
  tool({
    name: 'approve_stage',
    title: 'Approve stage',
    description:
      'Approve the current gate of a stage. Always opens a native dialog in Plovin — an agent never approves on its own. Stage 04 needs acknowledgeGaps when coverage is incomplete; stage 05 needs acknowledge for unconfirmed assumptions; stage 06 approves the current phase; stage 10 is a production deploy and needs confirmation equal to DEPLOY plus the dialog.',
    input: approval,
    run: approveStage,
  }),
)
