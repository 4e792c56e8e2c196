// The approval of a stage. Another program can only ask for it: the question says what exactly is up for approval, and the
// person's click approves that and nothing newer.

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
import { type Call, registering, tool } from './tool'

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

interface Gate {
  at: StageAt
  shown: UpForApproval
  /** What is accepted although it isn't done: "2 assumptions aren’t confirmed" */
  open: string | null
  /** Kept as the person's own words, so it is no longer than they are shown. */
  note?: string
}

const LONGEST_NOTE = 300

/** What two kinds of stages let a person accept although it isn't done. */
const OPEN = {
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

/** Refuses what the stage would refuse after the click. */
async function readGate(asked: Approval): Promise<Result<Gate>> {
  const project = await getProject(asked.projectId)
  if (!project.ok) return project
  const at = stageIn(project.data, asked.stage)
  if (!at || !driverOf(at.kind)?.approveShown) {
    return fail('validation_failed', `Stage ${pad2(asked.stage)} has no approval from MCP.`)
  }
  const { kind } = at
  if (kind === 'deploy_production' && (asked.confirmation ?? CONFIRM_WORD) !== CONFIRM_WORD) {
    return fail('validation_failed', `Type ${CONFIRM_WORD} to confirm a production release.`)
  }
  const shown = await upForApproval(at)
  if (!shown.ok) return shown
  const release = kind === 'deploy_production' ? driverOf(kind)?.peek(asked.projectId) : null
  if (release?.phase === 'setup') {
    return fail('setup_required', release.blockers[0] ?? 'Set up production first.')
  }
  const { phase } = shown.data
  if (phase !== undefined && asked.phase !== undefined && asked.phase !== phase) {
    return fail('invalid_state', `Phase ${phase} is the one under review.`)
  }
  const left = kind === 'screen_flow' || kind === 'phase_breakdown' ? OPEN[kind] : null
  const count = left?.count(asked.projectId)
  const open = left && count ? left.tell(count) : null
  if (left && open && !asked[left.option]) {
    return fail(left.code, `${open}. Set ${left.option} to approve anyway.`)
  }
  const note = (traitsOf(kind)?.keepsNote && clip(asked.note, LONGEST_NOTE)) || undefined
  return ok({ at, shown: shown.data, open, note })
}

function questionOf({ at, shown, open, note }: Gate, { continueNext }: Approval) {
  const { projectName, subject } = shown
  const { title, detail } = approvalQuestion(at, shown, continueNext)
  if (at.kind === 'deploy_production') {
    return {
      title: `Deploy ${projectName} to production?`,
      detail: `This starts a production release of ${projectName}: ${subject}. Type-confirm in the tool is ${CONFIRM_WORD}; this dialog is the human gate.`,
    }
  }
  const accepted = open ? ` ${open}: you accept that.` : ''
  return { title, detail: `${detail}${accepted}${note ? ` Your note: “${note}”` : ''}` }
}

async function approveStage(asked: Approval, call: Call): Promise<Result<unknown>> {
  if (!getPrefs().allowApprovals) {
    return fail('approvals_disabled', 'Approvals from MCP are off. Turn them on in Settings › MCP server.')
  }
  const gate = await confirmDestructive(
    'approve_stage',
    call,
    () => readGate(asked),
    found => questionOf(found, asked),
  )
  return gate.ok ? runApprove(gate.data, asked) : gate
}

const runApprove = ({ shown, open, note }: Gate, { continueNext, confirmation }: Approval) =>
  shown.approve({ note, acknowledge: open !== null, continueNext, confirmation })

export const registerGateTools = registering(
  tool({
    name: 'approve_stage',
    title: 'Approve stage',
    description:
      'Approve the current gate of a stage. Always opens a native dialog in Plovin — an agent never approves on its own. Stage 04 needs acknowledgeGaps when coverage is incomplete; stage 05 needs acknowledge for unconfirmed assumptions; stage 06 approves the current phase; stage 10 is a production deploy and needs confirmation equal to DEPLOY plus the dialog.',
    input: approval,
    run: approveStage,
  }),
)
