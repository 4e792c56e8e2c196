/** The head of stage 07: facts of its latest run, how many checks have passed, and what the approval waits for. */
import { Clock, DollarSign, GitCommitHorizontal, ShieldCheck, User, Zap } from 'lucide-react'
import { CUT_OFF } from '../../../common/whose-turn'
import type { Run, Stage } from '../../../main/session/records'
import type { Stage07View } from '../../../main/stages/checks/records'
import { useMemberName } from '../../projects/pipeline/stages/members'
import { gateText } from '../../projects/pipeline/stages/rules'
import { duration, formatCost } from '../../ui/format'
import type { HeaderItem } from '../../ui/kit'
import { approvalNote, approvalPhrase, Elapsed, StageHead, shortSha, unlockedPhrase } from '../common'
import { GateSummary } from './panel/gate-summary'
import styles from './stage07-screen.module.css'

/** How long the run took, or how long it has been going on. */
function timeOf({ phase, run, workedSince }: Stage07View): HeaderItem | null {
  const since = workedSince ?? run?.startedAt
  if (phase === 'running' && since) {
    return {
      icon: Clock,
      label: (
        <>
          Elapsed <Elapsed since={since} />
        </>
      ),
    }
  }
  return run?.durationMs ? { icon: Clock, label: `Took ${duration(run.durationMs)}` } : null
}

/** Who or what has started the run. */
function useStarter(run: Run | null): HeaderItem {
  const name = useMemberName(run?.triggeredBy)
  if (run?.trigger === 'auto') return { icon: Zap, label: 'Started automatically' }
  return { icon: User, label: `Triggered by ${name ?? 'a member'}` }
}

/** What the approval waits for, or leads to. */
export function gateNote(
  { phase, gateReasons }: Pick<Stage07View, 'phase' | 'gateReasons'>,
  next: Stage | null,
  canApprove: boolean,
): string {
  switch (phase) {
    case 'approved':
      return unlockedPhrase(next)
    case 'ready':
      return approvalPhrase(next, canApprove)
    case 'locked':
      return 'The stage before has to be approved first.'
    // For an interrupted run, `gateReasons` still says that it runs.
    case 'interrupted':
      return CUT_OFF
    default:
      return gateReasons.join(' ')
  }
}

export function Header07({ state }: { state: Stage07View }) {
  const { stage, phase, run, checks, counts, commit, costUsd } = state
  const hasResults = run !== null && (phase !== 'not_started' || checks.length > 0)
  const starter = useStarter(run)
  const cost = formatCost(costUsd)

  return (
    <StageHead
      // The cost is among the facts, where its tooltip says what was paid for: 0 keeps the head from showing it once more.
      view={{ ...state, run: hasResults ? run : null, costUsd: 0 }}
      words={{ stopped: 'Canceled' }}
      namesBranch
      facts={({ agent, approver }) =>
        hasResults
          ? [
              commit && {
                icon: GitCommitHorizontal,
                label: (
                  <>
                    <code>{shortSha(commit.sha)}</code> on <code>{commit.branch}</code>
                  </>
                ),
              },
              starter,
              timeOf(state),
              cost !== null && {
                icon: DollarSign,
                label: cost,
                title: `${agent.product}: the LLM review and the fixes`,
              },
              {
                icon: ShieldCheck,
                label: approvalNote(stage, approver) ?? (
                  <span className={styles.rule}>Gate: {gateText(stage)}</span>
                ),
              },
            ]
          : []
      }
      gate={({ next, canApprove }) =>
        checks.length > 0
          ? {
              role: 'group',
              'aria-label': 'Gate summary',
              children: <GateSummary counts={counts} note={gateNote(state, next, canApprove)} />,
            }
          : null
      }
    />
  )
}
