/** The column beside the scenarios: the requirement check, the agent’s summary, the test account, and the run’s files. */
import { FileText, Folder, Maximize2 } from 'lucide-react'
import { useState } from 'react'
import type { Stage09View } from '../../../../main/stages/validation/records'
import { counted, duration, OS } from '../../../ui/format'
import { Button, Dialog, OutputRow, Pane, PaneBody, PaneHead, PaneSection } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import type { LoadedStage09 } from '../use-stage09'
import type { RequirementView } from '../words'
import styles from './rail.module.css'
import { Requirements } from './requirements'

/**
 * The handle is passed whole to each section, and each reads from its state what it needs. The
 * sections decide for themselves whether they appear: the summary and the test account can be
 * absent, while the requirements and the outputs always show something. The two callbacks leave
 * the dialogs to the parent; removing the account and revealing files go straight through the
 * handle.
 */
interface RailProps {
  handle: LoadedStage09
  /** Opens the dialog for the test account. */
  onAccount: () => void
  onIgnore: (requirement: RequirementView) => void
}

export function Rail({ handle, onAccount, onIgnore }: RailProps) {
  const { product, featuresDoc } = handle.state
  // The product with its version where the view has one, as “vs PRODUCT.md v3”; before that, the
  // document's name alone.
  const source = `vs ${product ?? featuresDoc}`
  return (
    <Pane aria-label="Validation report">
      <PaneHead title="LLM requirement check">
        <code title={source} className={styles.source}>
          {source}
        </code>
      </PaneHead>
      <PaneBody flush>
        <Requirements handle={handle} onIgnore={onIgnore} />
        <Summary handle={handle} />
        <TestAccount handle={handle} onAccount={onAccount} />
        <Outputs handle={handle} />
      </PaneBody>
    </Pane>
  )
}

function Summary({ handle }: { handle: LoadedStage09 }) {
  const { summary, agent, run, counts, requirements } = handle.state
  // The hook has to stand above the early return: React needs the same hooks in the same order on
  // each render, and the summary can arrive while this is mounted.
  const [isWholeOpen, setWholeOpen] = useState(false)
  // An empty summary is treated like none.
  if (!summary) return null
  const title = `${agent.name}’s summary`
  // Counted for the dialog's subtitle. For a run with one failed and one flaky scenario of ten,
  // that reads “8/10 scenarios passed · 5/6 requirements verified”: flaky ones aren't among the
  // passed.
  const verified = requirements.filter(requirement => requirement.verified).length
  return (
    <PaneSection
      title={title}
      aside={
        <Button
          size="sm"
          variant="ghost"
          icon={Maximize2}
          aria-label={`Read ${title}`}
          title="Read the whole summary"
          onClick={() => setWholeOpen(true)}
        />
      }
    >
      <p className={styles.summary}>{summary}</p>
      {isWholeOpen && (
        <Dialog
          title={title}
          subtitle={`Run #${run?.number ?? '—'} · ${counts.passed}/${counts.total} scenarios passed · ${verified}/${requirements.length} requirements verified`}
          size="lg"
          onClose={() => setWholeOpen(false)}
        >
          <p className={styles.whole}>{summary}</p>
        </Dialog>
      )}
    </PaneSection>
  )
}

function TestAccount({ handle, onAccount }: Pick<RailProps, 'handle' | 'onAccount'>) {
  const { testAccount, phase, autoFix } = handle.state
  const { username, needed } = testAccount
  // An account that the plan doesn't need is still shown, so that it can be changed or removed.
  // The section is left out only when there is neither an account nor a need for one.
  if (username === null && needed === 0) return null
  // The account can't be changed or removed while scenarios run or while a fix is active. The same
  // flag holds for both buttons.
  const isDisabled = handle.isUnavailable || phase === 'running' || autoFix.active !== null
  // 3 gives “3 scenarios sign in with it.”, 1 gives “1 scenario signs in with it.”, and 0 says
  // that the plan has none.
  const usage = needed
    ? `${needed} ${needed === 1 ? 'scenario signs' : 'scenarios sign'} in with it.`
    : 'This plan has no signed-in scenarios.'
  return (
    <PaneSection
      title="Test account"
      aside={
        <StageActionsGuard>
          <Button size="sm" variant="ghost" disabled={isDisabled} onClick={onAccount}>
            {username === null ? 'Add' : 'Change'}
          </Button>
          {username !== null && (
            <Button size="sm" variant="ghost" disabled={isDisabled} onClick={handle.forgetTestAccount}>
              Remove
            </Button>
          )}
        </StageActionsGuard>
      }
    >
      <p className={styles.username}>{username ?? 'None yet'}</p>
      <p className={styles.caption}>
        {usage} Kept encrypted on {OS.thisDevice}.
      </p>
    </PaneSection>
  )
}

function Outputs({ handle }: { handle: LoadedStage09 }) {
  const { report, counts, requirements, run, outputs, working } = handle.state
  // A report alone isn't enough: one can be there while work is going on, and then the traces
  // aren't final. Until this is true, having no traces only brings up the hint on when they are
  // kept.
  const isOver = report !== null && !working
  // A missing duration, or one of 0, adds nothing to the line, not even the separator.
  const durationNote = run?.durationMs ? ` · ${duration(run.durationMs)}` : ''
  // A row gets its `onOpen` only when there is something to reveal: a report, or at least one file
  // in the folder.
  return (
    <PaneSection title="Outputs" flush>
      <div className={styles.outputs}>
        <OutputRow
          icon={FileText}
          name="Validation-report.md"
          sub={
            report
              ? `${counted(counts.total, 'scenario')} · ${counted(requirements.length, 'requirement')}${durationNote}`
              : 'Written when the run finishes'
          }
          onOpen={report ? () => handle.reveal('report') : undefined}
        />
        <OutputRow
          icon={Folder}
          name="screenshots/"
          sub={`${outputs.screenshots} PNG · one per scenario`}
          onOpen={outputs.screenshots ? () => handle.reveal('screenshots') : undefined}
        />
        <OutputRow
          icon={Folder}
          name="traces/"
          sub={isOver || outputs.traces ? tracesLine(outputs.traces, counts) : 'Kept when a scenario fails'}
          onOpen={outputs.traces ? () => handle.reveal('traces') : undefined}
        />
      </div>
    </PaneSection>
  )
}

/**
 * How many traces there are, and of which scenarios. Playwright records one when it tries a scenario for the second time. Scenarios that
 * failed because nobody could sign in aren't tried at all.
 */
export function tracesLine(traces: number, { flaky, failed }: Stage09View['counts']): string {
  // Without traces, a failure means that the scenario wasn't tried a second time. With no failure
  // either, there was nothing to record.
  if (!traces) return failed ? 'None: no scenario was tried twice' : 'None: no scenario failed'
  // One word stands for all the traces, and flaky wins: 1 trace with 1 flaky and 1 failed scenario
  // reads “1 Playwright trace (flaky scenario)”. “Failed” is used only when nothing was flaky.
  const result = flaky ? 'flaky' : 'failed'
  return traces === 1
    ? `1 Playwright trace (${result} scenario)`
    : `${traces} Playwright traces (${result} scenarios)`
}
