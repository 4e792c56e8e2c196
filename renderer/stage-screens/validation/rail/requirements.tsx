/** What the features document promises, and which scenarios prove it. What is still open stands first. */
import { EyeOff, Undo2 } from 'lucide-react'
import { useState } from 'react'
import { Button, cx, Sign } from '../../../ui/kit'
import { useStageAccess } from '../../../ui/session'
import type { LoadedStage09 } from '../use-stage09'
import { isOpenRequirement, type RequirementView } from '../words'
import styles from './rail.module.css'

/** The rest has to be asked for, so that what follows the list stays in reach. */
const MOST_VERIFIED = 12

interface RequirementsProps {
  handle: LoadedStage09
  onIgnore: (requirement: RequirementView) => void
}

export function Requirements({ handle, onIgnore }: RequirementsProps) {
  const { requirements, working, featuresDoc } = handle.state
  const [all, setAll] = useState(false)
  if (!requirements.length) {
    return (
      <p className={styles.none}>
        {working
          ? 'Checked once the scenarios finish.'
          : `Each requirement of ${featuresDoc} is checked against the scenarios.`}
      </p>
    )
  }
  const open = requirements.filter(isOpenRequirement)
  const ignored = requirements.filter(each => each.ignored)
  const verified = requirements.filter(each => each.verified)
  const shown = all || verified.length <= MOST_VERIFIED + 1 ? verified : verified.slice(0, MOST_VERIFIED)
  const settled = verified.length + ignored.length === requirements.length
  return (
    <section aria-label="LLM requirement check" className={styles.requirements}>
      <p className={styles.counts}>
        <span data-tone={settled ? undefined : 'danger'}>
          {verified.length}/{requirements.length} verified
        </span>
        {ignored.length > 0 && ` · ${ignored.length} ignored`}
        {open.length > 0 && <span data-tone="danger"> · {open.length} open</span>}
      </p>
      {open.length + ignored.length > 0 && (
        <ul aria-label="Not verified" className={styles.unproven}>
          {[...open, ...ignored].map(requirement => (
            <Unproven key={requirement.id} handle={handle} requirement={requirement} onIgnore={onIgnore} />
          ))}
        </ul>
      )}
      {shown.length > 0 && (
        <ul aria-label="Verified" className={styles.verified}>
          {shown.map(({ id, text, evidence }) => (
            <li key={id}>
              <Sign state="passed" label="verified" />
              <span className={styles.text}>{text}</span>
              <Evidence handle={handle} keys={evidence} brief />
            </li>
          ))}
        </ul>
      )}
      {shown.length < verified.length && (
        <Button variant="link" className={styles.more} onClick={() => setAll(true)}>
          Show all {verified.length} verified
        </Button>
      )}
    </section>
  )
}

interface UnprovenProps extends RequirementsProps {
  requirement: RequirementView
}

function Unproven({ handle, requirement, onIgnore }: UnprovenProps) {
  const { canRun } = useStageAccess()
  const { id, text, evidence, note, ignored } = requirement
  const { phase, autoFix } = handle.state
  const canIgnore = canRun && phase !== 'running' && phase !== 'approved' && !ignored?.derived
  const disabled = handle.isUnavailable || autoFix.active !== null
  return (
    <li className={cx(ignored && styles.ignored)}>
      <Sign
        state={ignored ? 'skipped' : 'failed'}
        label={ignored ? 'not verified, ignored' : 'not verified'}
      />
      <div className={styles.text}>
        <p>{text}</p>
        <p className={styles.proof}>
          {evidence.length ? 'evidence: ' : 'no evidence'}
          <Evidence handle={handle} keys={evidence} />
          {!ignored && note && ` · ${note}`}
        </p>
        {ignored && <p className={styles.caption}>Ignored: {ignored.note}</p>}
      </div>
      {canIgnore &&
        (ignored ? (
          <Button
            size="sm"
            variant="ghost"
            icon={Undo2}
            aria-label={`Stop ignoring ${id}`}
            disabled={disabled}
            onClick={() => handle.stopIgnoring({ kind: 'requirement', id })}
          />
        ) : (
          <Button
            size="sm"
            variant="ghost"
            icon={EyeOff}
            aria-label={`Ignore ${id}`}
            title="Ignore: approve without this requirement verified, with a note"
            disabled={disabled}
            onClick={() => onIgnore(requirement)}
          />
        ))}
    </li>
  )
}

interface EvidenceProps {
  handle: LoadedStage09
  keys: readonly string[]
  /** In one line, which has room for few. */
  brief?: boolean
}

function Evidence({ handle, keys, brief = false }: EvidenceProps) {
  const names = handle.state.scenarios
    .filter(({ key }) => keys.includes(key))
    .map(each => `${each.key} · ${each.name}`)
  const shown = brief && keys.length > 3 ? keys.slice(0, 2) : keys
  return (
    <span title={names.join('\n') || undefined} className={styles.evidence}>
      {shown.map((key, index) => (
        <span key={key}>
          {index > 0 && ', '}
          <span className={styles.key}>{key}</span>
        </span>
      ))}
      {shown.length < keys.length && ` +${keys.length - shown.length}`}
    </span>
  )
}
