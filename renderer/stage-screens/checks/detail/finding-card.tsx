/** The card of one finding: what is wrong and where, how it could be fixed, and what has been done about it. */
import { CircleCheck, LoaderCircle, MessageSquareOff, Square, TriangleAlert, Wrench } from 'lucide-react'
import { memo } from 'react'
import { isMended } from '../../../../common/finding-rules'
import type { FindingView } from '../../../../main/stages/checks/records'
import { useMemberName } from '../../../projects/pipeline/stages/members'
import { Button, Checkbox, cx, Icon } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import { Ago, OnlineButton, shortSha, useStageAgent, WayOn } from '../../common'
import { SEVERITY, whereOf } from '../words'
import { CodeBlock } from './code-block'
import styles from './finding-card.module.css'
import { SeverityPill } from './severity-pill'

/** The functions have to stay the same, so that a card that didn’t change isn’t drawn again. */
interface FindingCardProps {
  /**
   * Compared by reference under memo: an update has to arrive as a new object, since a finding
   * changed in place would leave the old card on screen.
   */
  finding: FindingView
  /** Nothing can be asked of the stage now. */
  busy: boolean
  /** The finding waits until the agent has fixed others. */
  queued: boolean
  /** Checks or fixes are under way. They end with another run of the check, which tells whether a fix has helped. */
  working: boolean
  /** Why the agent can’t be asked to fix anything now. Null: it can. */
  whyNoFix: string | null
  /**
   * Goes into the sentence that tells the user which check confirms a fix.
   */
  checkName: string
  readOnly?: boolean
  /**
   * The raw tick, which may be true while a fix is running; the checkbox then shows as empty all
   * the same.
   */
  selected: boolean
  /** Left out when there is only one finding, so that nothing can be selected. */
  onSelect?: (id: string, on: boolean) => void
  onDismiss: (id: string) => void
  onFix: (id: string) => void
  /**
   * Takes no id, unlike the other two callbacks: it stops whichever fix is running.
   */
  onStop: () => void
}

/** Names of the application’s own rules aren’t shown: nobody could look them up. */
const isOwnRule = (rule: string) => rule.startsWith('plovin.')

/**
 * memo compares the props one by one and skips drawing when none has changed. FixStatus and
 * Actions get the same props passed on whole, so a prop added for either of them also decides when
 * the entire card is drawn again.
 */
export const FindingCard = memo(function FindingCard(props: FindingCardProps) {
  const { finding, readOnly = false, selected, onSelect } = props
  const { id, severity, title, url, rule, snippet, line, fixHint, resolution, fix } = finding
  const { product } = useStageAgent()
  // Splits the card in two. An open finding shows its hint, the state of its fix and the buttons;
  // any other resolution replaces them with the Resolution line and takes away the checkbox.
  const isOpen = resolution === 'open'
  // The checkbox is disabled and shown empty while the agent works on the finding, in line with
  // selectionOf, which leaves such findings out. The tick itself isn’t removed from the caller’s
  // set, so it can show again when the fix ends and the finding is still open.
  const isFixing = fix?.status === 'running'
  const where = whereOf(finding)
  // The span for the checkbox is there whenever onSelect is given, even if the card is resolved or
  // read-only and so has no checkbox in it. Without onSelect the span is gone too.
  return (
    <li className={cx(styles.card, !isOpen && styles.settled)}>
      {onSelect && (
        <span className={styles.pick}>
          {isOpen && !readOnly && (
            <Checkbox
              aria-label={`Select “${title}”`}
              checked={selected && !isFixing}
              disabled={isFixing}
              title={isFixing ? `${product} is fixing it` : undefined}
              onChange={event => onSelect(id, event.target.checked)}
            />
          )}
        </span>
      )}
      <article aria-label={`${SEVERITY[severity].label}: ${title}`} className={styles.finding}>
        <header className={styles.head}>
          <span className={styles.severity}>
            <SeverityPill severity={severity} />
          </span>
          <span className={styles.what}>
            <strong className={styles.title}>{title}</strong>{' '}
            {where &&
              (url ? (
                <a
                  href={url}
                  target="_blank"
                  rel="noreferrer"
                  title="Open on GitHub at the checked commit"
                  className={cx(styles.where, styles.link)}
                >
                  {where}
                </a>
              ) : (
                <span className={styles.where}>{where}</span>
              ))}
          </span>
          {rule && !isOwnRule(rule) && (
            <span title={rule} className={styles.rule}>
              {rule}
            </span>
          )}
        </header>
        {snippet && <CodeBlock firstLine={line}>{snippet}</CodeBlock>}
        <footer className={styles.foot}>
          <div className={styles.words}>
            {isOpen && fixHint && <p className={styles.advice}>{fixHint}</p>}
            {isOpen ? <FixStatus {...props} /> : <Resolution finding={finding} />}
          </div>
          {isOpen && !readOnly && <Actions {...props} />}
        </footer>
      </article>
    </li>
  )
})

/**
 * Drawn for open findings only. The order of the tests matters: running, then queued, then no fix
 * at all, then mended, and what is left counts as a failed attempt.
 */
function FixStatus({ finding: { fix }, queued, working, checkName }: FindingCardProps) {
  const { product } = useStageAgent()
  if (fix?.status === 'running') {
    return (
      <p data-tone="accent" className={styles.status}>
        <Icon icon={LoaderCircle} size={13} className={styles.spin} />
        {product} is fixing it…
      </p>
    )
  }
  // Either source is enough: the queue of the stage or the status in the fix itself. This has to
  // come before the test for a missing fix, because a finding can wait in the queue without having
  // one. It also hides the outcome of an earlier attempt once the finding is queued again.
  if (queued || fix?.status === 'queued') {
    return (
      <p data-tone="accent" className={styles.status}>
        Queued for {product}
      </p>
    )
  }
  if (!fix) return null
  // Stays empty when the fix has no commit, and both sentences below then leave out the “in …”
  // part.
  const commit = fix.commit && <code>{shortSha(fix.commit)}</code>
  // The finding is still open here, so the text asks for confirmation instead of calling it
  // resolved. With a check named Lint and nothing under way it ends in “Run Lint again to
  // confirm”; while work goes on, in “Lint runs again to confirm”.
  if (isMended(fix)) {
    return (
      <p data-tone="accent" className={styles.status}>
        <span>
          Fixed{commit && <> in {commit}</>} ·{' '}
          {working ? `${checkName} runs again to confirm` : `Run ${checkName} again to confirm`}
        </span>
      </p>
    )
  }
  // Reached by a fix that is blocked, failed, or done without having mended the finding. Only the
  // last of these names its commit. Without a reason the bare status stands in, as in “couldn’t
  // fix it: blocked”.
  return (
    <p data-tone="warning" className={styles.status}>
      <Icon icon={TriangleAlert} size={13} />
      <span>
        {product} couldn’t fix it{fix.status === 'done' && commit && <> in {commit}</>}:{' '}
        {fix.reason || fix.status}
      </span>
    </p>
  )
}

function Resolution({ finding }: { finding: FindingView }) {
  const { resolution, resolutionReason: reason, resolvedBy, resolvedAt, autoDismissed, fix } = finding
  // Called before the branch although only a dismissal uses the name: React needs hooks to run in
  // the same order on each render.
  const name = useMemberName(resolvedBy)
  // An automatic dismissal says so even if a member is recorded; with neither, the text is just
  // “Dismissed”. Every resolution other than this one falls through to the “Fixed” line.
  if (resolution === 'dismissed') {
    const byMember = name ? ` by ${name}` : ''
    const by = autoDismissed ? ' automatically' : byMember
    return (
      <p className={styles.status}>
        <Icon icon={MessageSquareOff} size={13} />
        <span>
          Dismissed{by}
          {resolvedAt && (
            <>
              {' '}
              <Ago at={resolvedAt} />
            </>
          )}
          : {reason || 'no reason given'}
        </span>
      </p>
    )
  }

  // Used only when there is no commit to name. One full stop at the end is cut, so “Import
  // removed.” becomes “Fixed — Import removed”.
  const fixedText = reason ? `Fixed — ${reason.replace(/\.$/, '')}` : 'Fixed'
  return (
    <p className={styles.status}>
      <Icon icon={CircleCheck} size={13} className={styles.fixed} />
      {fix?.commit ? (
        <span>
          Fixed in <code>{shortSha(fix.commit)}</code>
        </span>
      ) : (
        fixedText
      )}
    </p>
  )
}

function Actions({ finding, busy, queued, working, whyNoFix, onDismiss, onFix, onStop }: FindingCardProps) {
  const { id, fix, fixable, way } = finding
  const { product } = useStageAgent()
  // A running fix leaves Stop as the only button. It doesn’t look at busy, so it can be pressed
  // even when nothing else can be asked of the stage.
  if (fix?.status === 'running') {
    return (
      <StageActionsGuard className={styles.actions}>
        <Button
          size="sm"
          icon={Square}
          title={`Stops ${product}; what it changed so far stays in the checkout`}
          onClick={onStop}
        >
          Stop
        </Button>
      </StageActionsGuard>
    )
  }

  // Changes only the label of the button, to “Try again”. A fix that is done but hasn’t mended the
  // finding counts as failed, just as in FixStatus.
  const hasFixFailed =
    fix?.status === 'blocked' || fix?.status === 'failed' || (fix?.status === 'done' && !isMended(fix))
  // Keeps the same fix from being asked for twice. A mended finding is held back only while work
  // is under way; when that has ended and the finding is still open, the button can be used again.
  const isFixPending = queued || fix?.status === 'queued' || (working && isMended(fix))
  // Dismissing depends on busy alone, so it stays possible when the agent can’t fix anything. A
  // finding that isn’t fixable has no fix button, whereas whyNoFix keeps the button, disabled,
  // with the reason as its tooltip. WayOn stands outside the guard, which therefore doesn’t affect
  // it.
  return (
    <div className={styles.actions}>
      <StageActionsGuard className={styles.actions}>
        <Button variant="ghost" size="sm" disabled={busy} onClick={() => onDismiss(id)}>
          Dismiss with reason
        </Button>
        {fixable && (
          <OnlineButton
            size="sm"
            icon={Wrench}
            title={whyNoFix ?? undefined}
            disabled={busy || whyNoFix !== null || isFixPending}
            onClick={() => onFix(id)}
          >
            {hasFixFailed ? 'Try again' : `Fix with ${product}`}
          </OnlineButton>
        )}
      </StageActionsGuard>
      {/* The button that leads to where the user can mend what the agent can’t. */}
      <WayOn way={way} />
    </div>
  )
}
