/** The requirements of the features document, and the scenarios that prove them. Those without proof stand first. */
import { EyeOff, Undo2 } from 'lucide-react'
import { useState } from 'react'
import { Button, cx, Sign } from '../../../ui/kit'
import { useStageAccess } from '../../../ui/session'
import type { LoadedStage09 } from '../use-stage09'
import { isOpenRequirement, type RequirementView } from '../words'
import styles from './rail.module.css'

/** So many verified requirements are listed at first. A button shows all, so a long list doesn't push away what is below it. */
const MOST_VERIFIED = 12

interface RequirementsProps {
  handle: LoadedStage09
  onIgnore: (requirement: RequirementView) => void
}

export function Requirements({ handle, onIgnore }: RequirementsProps) {
  const { requirements, working, featuresDoc } = handle.state
  const [isAllShown, setAllShown] = useState(false)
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
  const ignored = requirements.filter(requirement => requirement.ignored)
  const verified = requirements.filter(requirement => requirement.verified)
  const areAllSettled = verified.length + ignored.length === requirements.length

  // A single one more is listed as well: the button would take as much room.
  const isShort = verified.length <= MOST_VERIFIED + 1
  const listedVerified = isAllShown || isShort ? verified : verified.slice(0, MOST_VERIFIED)
  return (
    <section aria-label="LLM requirement check" className={styles.requirements}>
      <p className={styles.counts}>
        <span data-tone={areAllSettled ? undefined : 'danger'}>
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
      {listedVerified.length > 0 && (
        <ul aria-label="Verified" className={styles.verified}>
          {listedVerified.map(({ id, text, evidence }) => (
            <li key={id}>
              <Sign state="passed" label="verified" />
              <span className={styles.text}>{text}</span>
              <Evidence handle={handle} keys={evidence} brief />
            </li>
          ))}
        </ul>
      )}
      {listedVerified.length < verified.length && (
        <Button variant="link" className={styles.more} onClick={() => setAllShown(true)}>
          Show all {verified.length} verified
        </Button>
      )}
    </section>
  )
}

interface UnprovenProps extends RequirementsProps {
  requirement: RequirementView
}

/** A requirement that no scenario proves. Until the approval, it can be ignored with a note. */
function Unproven({ handle, requirement, onIgnore }: UnprovenProps) {
  const { canRun } = useStageAccess()
  const { id, text, evidence, note, ignored } = requirement
  const { phase, autoFix } = handle.state
  // Where the requirement is ignored only because its scenarios are, there is nothing to take back here.
  const canIgnore = canRun && phase !== 'running' && phase !== 'approved' && !ignored?.derived
  const isDisabled = handle.isUnavailable || autoFix.active !== null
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
            disabled={isDisabled}
            onClick={() => handle.stopIgnoring({ kind: 'requirement', id })}
          />
        ) : (
          <Button
            size="sm"
            variant="ghost"
            icon={EyeOff}
            aria-label={`Ignore ${id}`}
            title="Ignore: approve without this requirement verified, with a note"
            disabled={isDisabled}
            onClick={() => onIgnore(requirement)}
          />
        ))}
    </li>
  )
}

interface EvidenceProps {
  handle: LoadedStage09
  /** The keys of the scenarios, as “S-04”. */
  keys: readonly string[]
  /** There is only one line: of more than three keys, the first two are shown, and how many others there are. */
  brief?: boolean
}

/** The scenarios that prove a requirement, by their keys. Their names are in the tooltip. */
function Evidence({ handle, keys, brief = false }: EvidenceProps) {
  const names = handle.state.scenarios
    .filter(({ key }) => keys.includes(key))
    .map(({ key, name }) => `${key} · ${name}`)
  const listedKeys = brief && keys.length > 3 ? keys.slice(0, 2) : keys
  return (
    <span title={names.join('\n') || undefined} className={styles.evidence}>
      {listedKeys.map((key, index) => (
        <span key={key}>
          {index > 0 && ', '}
          <span className={styles.key}>{key}</span>
        </span>
      ))}
      {listedKeys.length < keys.length && ` +${keys.length - listedKeys.length}`}
    </span>
  )
}
