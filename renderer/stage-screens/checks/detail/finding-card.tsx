/** One problem that a check has found: what and where it is, what could be done, and what has become of it. */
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

/** The functions stay the same, so that a card that didn’t change isn’t drawn again. */
interface FindingCardProps {
  finding: FindingView
  /** Nothing can be asked of the stage now. */
  busy: boolean
  /** Waits for the agent. */
  queued: boolean
  /** What the agent has mended is checked again without being asked for. */
  working: boolean
  /** Why the agent can’t be asked to mend anything now. */
  closed: string | null
  checkName: string
  readOnly?: boolean
  selected: boolean
  /** Only where findings can be taken together. */
  onSelect?: (id: string, on: boolean) => void
  onDismiss: (id: string) => void
  onFix: (id: string) => void
  onStop: () => void
}

/** The application’s own rules say nothing to people. */
const isOwn = (rule: string) => rule.startsWith('plovin.')

export const FindingCard = memo(function FindingCard(props: FindingCardProps) {
  const { finding, readOnly = false, selected, onSelect } = props
  const { id, severity, title, url, rule, snippet, line, fixHint, resolution, fix } = finding
  const { product } = useStageAgent()
  const isOpen = resolution === 'open'
  const isFixing = fix?.status === 'running'
  const where = whereOf(finding)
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
          {rule && !isOwn(rule) && (
            <span title={rule} className={styles.rule}>
              {rule}
            </span>
          )}
        </header>
        {snippet && <CodeBlock first={line}>{snippet}</CodeBlock>}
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
  if (queued || fix?.status === 'queued') {
    return (
      <p data-tone="accent" className={styles.status}>
        Queued for {product}
      </p>
    )
  }
  if (!fix) return null
  const commit = fix.commit && <code>{shortSha(fix.commit)}</code>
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
  const name = useMemberName(resolvedBy)
  if (resolution === 'dismissed') {
    const by = autoDismissed ? ' automatically' : name ? ` by ${name}` : ''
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
  return (
    <p className={styles.status}>
      <Icon icon={CircleCheck} size={13} className={styles.fixed} />
      {fix?.commit ? (
        <span>
          Fixed in <code>{shortSha(fix.commit)}</code>
        </span>
      ) : (
        `Fixed${reason ? ` — ${reason.replace(/\.$/, '')}` : ''}`
      )}
    </p>
  )
}

function Actions({ finding, busy, queued, working, closed, onDismiss, onFix, onStop }: FindingCardProps) {
  const { id, fix, fixable, way } = finding
  const { product } = useStageAgent()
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
  const again =
    fix?.status === 'blocked' || fix?.status === 'failed' || (fix?.status === 'done' && !isMended(fix))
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
            title={closed ?? undefined}
            disabled={
              busy || queued || closed !== null || fix?.status === 'queued' || (working && isMended(fix))
            }
            onClick={() => onFix(id)}
          >
            {again ? 'Try again' : `Fix with ${product}`}
          </OnlineButton>
        )}
      </StageActionsGuard>
      <WayOn way={way} />
    </div>
  )
}
