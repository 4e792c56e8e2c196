/** The “Findings” tab: the open findings of a check, those that are resolved, and below them the output of whatever runs. */
import { ChevronDown, ChevronRight } from 'lucide-react'
import { useState } from 'react'
import type { CheckView, FindingView, Stage07View } from '../../../../main/stages/checks/records'
import { useStable } from '../../../ui/data'
import { counted } from '../../../ui/format'
import { Button, Checkbox, Icon, ProgressBar, Sign } from '../../../ui/kit'
import { PaneBody } from '../../common'
import type { LoadedStage07 } from '../use-stage07'
import { checkIcon, hasRunEnded, runEndedText } from '../words'
import styles from './detail.module.css'
import { Empty } from './empty'
import { FindingCard } from './finding-card'
import { LiveFoot } from './live-log'
import type { Choice } from './selection'

interface FindingsProps {
  handle: LoadedStage07
  /**
   * Has to be the very object from the checks in the state of the handle, because Waiting looks up
   * its position there by identity.
   */
  check: CheckView
  /** The open findings, and which of them can be selected or are. */
  choice: Choice
  /** Ids of the findings that the user has ticked. Some of them may not be selectable any more. */
  picked: ReadonlySet<string>
  /**
   * Takes checkboxes and buttons off the cards. The selection bar doesn’t look at it, but appears
   * whenever the choice has something selectable.
   */
  readOnly: boolean
  /** Takes the ids of all findings that are ticked now. */
  onPick: (findings: ReadonlySet<string>) => void
  /** Asks for the reason why these findings are dismissed. It takes their ids. */
  onDismiss: (findings: string[]) => void
  /** Opens the tab “Output”. */
  onOutput: () => void
}

/**
 * The ticks belong to the caller, which gets a complete new set through onPick; the only state
 * kept here is whether the resolved findings are unfolded.
 */
export function Findings(props: FindingsProps) {
  const { handle, check, choice, picked, readOnly, onPick, onDismiss, onOutput } = props
  const { live, fixQueue, working } = handle.state
  const { name, findings, status, progress, output } = check
  const [areResolvedShown, setResolvedShown] = useState(false)
  const resolvedFindings = findings.filter(({ resolution }) => resolution !== 'open')
  // A queued check counts as having none, even if it still holds an output with suggestions.
  const suggestionCount = status === 'queued' ? 0 : (output?.suggestions?.length ?? 0)

  // These stay the same functions, so that cards that didn’t change aren’t drawn again.
  const select = useStable((id: string, on: boolean) => {
    // A copy, since the set from the caller is read-only and React notices a change by the new
    // reference. Ids that can’t be selected any more are carried along; selectionOf ignores them.
    const next = new Set(picked)
    if (on) next.add(id)
    else next.delete(id)
    onPick(next)
  })
  // The caller takes a list, so that one card and the selection bar can share the same way of
  // dismissing.
  const dismiss = useStable((id: string) => onDismiss([id]))
  const fix = useStable((id: string) => void handle.fix(id))
  const stop = useStable(() => void handle.stopFix())
  // Used for the open and the resolved list alike. When nothing is selectable, onSelect is left
  // out and all cards lose the checkbox column together. whyNoFix is the same for every card, as
  // it depends on the run and not on the finding.
  const card = (finding: FindingView) => (
    <FindingCard
      key={finding.id}
      finding={finding}
      busy={handle.isUnavailable}
      queued={fixQueue.includes(finding.id)}
      working={working !== null}
      whyNoFix={hasRunEnded(handle.state) ? runEndedText(handle.state.run) : null}
      checkName={check.name}
      readOnly={readOnly}
      selected={picked.has(finding.id)}
      onSelect={choice.selectable.length ? select : undefined}
      onDismiss={dismiss}
      onFix={fix}
      onStop={stop}
    />
  )

  /** What stands above the findings, or in their place when there are none. */
  function summary() {
    // Comes first, so that a check waiting for its turn says so whatever summary or findings it
    // holds.
    if (status === 'queued') return <Waiting check={check} state={handle.state} />
    // With open findings the summary is left out and the cards speak for themselves.
    if (check.summary && !choice.open.length) return <Summary check={check} />
    // The last resort, only with no findings, no output and nothing under way; otherwise LiveFoot
    // already shows something below. The expression is false in the other cases, which React draws
    // as nothing.
    return !live && !working && !findings.length && <Waiting check={check} state={handle.state} />
  }

  // The bar is compared with null, not tested for truth, so that a progress of 0 is drawn too.
  return (
    <>
      {choice.selectable.length > 0 && (
        <Selection choice={choice} busy={handle.isUnavailable} onPick={onPick} onDismiss={onDismiss} />
      )}
      {status === 'running' && progress !== null && (
        <ProgressBar value={progress} label={`How far ${name} is`} />
      )}
      <PaneBody flush>
        {summary()}
        {suggestionCount > 0 && (
          <Button variant="link" className={styles.suggested} onClick={onOutput}>
            {counted(suggestionCount, 'suggestion')} (not blocking) in Output
          </Button>
        )}
        {choice.open.length > 0 && <ul className={styles.cards}>{choice.open.map(card)}</ul>}
        {resolvedFindings.length > 0 && (
          <>
            <button
              type="button"
              aria-expanded={areResolvedShown}
              className={styles.settled}
              onClick={() => setResolvedShown(!areResolvedShown)}
            >
              <Icon icon={areResolvedShown ? ChevronDown : ChevronRight} />
              Resolved ({resolvedFindings.length})
            </button>
            {areResolvedShown && <ul className={styles.cards}>{resolvedFindings.map(card)}</ul>}
          </>
        )}
      </PaneBody>
      <LiveFoot handle={handle} />
    </>
  )
}

interface SelectionProps extends Pick<FindingsProps, 'choice' | 'onPick' | 'onDismiss'> {
  busy: boolean
}

/**
 * Drawn only when there is something to select, so the comparison below never meets two empty
 * lists.
 */
function Selection({ choice: { selectable, selected }, busy, onPick, onDismiss }: SelectionProps) {
  // Comparing the lengths is enough, because selectionOf filters the selected findings out of the
  // selectable ones.
  const areAllSelected = selected.length === selectable.length
  const ids = (findings: readonly FindingView[]) => findings.map(({ id }) => id)
  // With 5 selectable findings and none ticked the box reads “Select all (5)”. With 2 ticked it
  // reads “2 of 5 selected” and is indeterminate, and a click ticks all 5; with all ticked, a
  // click clears them. Each of these replaces the whole set, which also drops ids that are no
  // longer selectable. Dismissing sends the selected ids, not everything ticked.
  return (
    <div role="toolbar" aria-label="Selected findings" className={styles.selection}>
      <Checkbox
        label={
          selected.length
            ? `${selected.length} of ${selectable.length} selected`
            : `Select all (${selectable.length})`
        }
        checked={areAllSelected}
        indeterminate={selected.length > 0 && !areAllSelected}
        onChange={() => onPick(new Set(areAllSelected ? [] : ids(selectable)))}
      />
      {selected.length ? (
        <>
          <Button variant="ghost" size="sm" onClick={() => onPick(new Set())}>
            Clear
          </Button>
          <Button size="sm" disabled={busy} onClick={() => onDismiss(ids(selected))}>
            Dismiss {selected.length} with reason
          </Button>
        </>
      ) : (
        <span className={styles.hint}>
          Select findings to dismiss them together or create fix tasks for just those
        </span>
      )}
    </div>
  )
}

function Summary({ check }: { check: CheckView }) {
  const { name, status, findings, summary } = check

  function title() {
    // Any finding seen here is resolved, since the summary is drawn only when none is open.
    if (findings.length) return 'Every finding is resolved'
    // Without findings, a status other than passed gets just the name of the check as its title,
    // so that it doesn’t read like a success.
    return status === 'passed' ? 'No findings' : name
  }

  return (
    <div className={styles.summary}>
      <Sign state={checkIcon(check)} />
      <div>
        <strong className={styles.strong}>{title()}</strong>
        <p className={styles.said}>{summary}</p>
      </div>
    </div>
  )
}

/** Tells why there are no findings yet. */
function Waiting({ check, state }: { check: CheckView; state: Stage07View }) {
  const { checks, phase } = state
  // The search below covers only the checks before this one in the list. With A passed, B running
  // and C queued, C waits for B; once B has passed too, C “runs next”.
  const { name, status, canceled } = check
  const hasToWait = checks
    .slice(0, checks.indexOf(check))
    .some(before => before.status === 'queued' || before.status === 'running')
  // Tested ahead of the status, so a canceled check says so whether or not it is queued.
  if (canceled) return <Empty>{name} was canceled. Re-run it to see its findings.</Empty>
  // From here on the check is queued, and the phase of the stage decides the wording.
  if (status !== 'queued') return <Empty>Nothing to show yet.</Empty>
  if (phase === 'interrupted') return <Empty>{name} hasn’t run: Resume runs what’s left.</Empty>
  if (phase !== 'running') return <Empty>{name} hasn’t run.</Empty>
  // Only a running stage gets here, so the check will have its turn without the user doing
  // anything.
  return (
    <Empty>
      {hasToWait ? `${name} is queued: it runs after the checks ahead of it.` : `${name} runs next.`}
    </Empty>
  )
}
