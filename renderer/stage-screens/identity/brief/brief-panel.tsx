/** What the agent is told of the brand, and beneath it what the run has done. */
import { Check } from 'lucide-react'
import type { ReactNode } from 'react'
import type { IdentityBrief, Stage03View } from '../../../../main/stages/design/identity/records'
import { Button, Icon, Pill } from '../../../ui/kit'
import { Pane, PaneBody, PaneHead, RunLog } from '../../common'
import { BrandKitForm } from '../brand/brand-kit-form'
import { BrandKitSummary } from '../brand/brand-kit-summary'
import { type KitDraft, kitDraftOf } from '../brand/kit'
import type { Draft } from '../drafts'
import { type Engines, engineName } from '../engines'
import type { LoadedStage03 } from '../use-stage03'
import styles from './brief.module.css'
import { BriefForm } from './brief-form'

/** Where what the user has of a brand begins. */
export const KIT_ID = 'identity-kit'

interface BriefPanelProps {
  handle: LoadedStage03
  engines: Engines
  brief: Draft<IdentityBrief>
  kit: Draft<KitDraft>
  /** The user has a brand, or may have one. */
  showKit: boolean
  onShowKit: () => void
  /** On the button that sends what was edited. */
  sendLabel: string
  editing: boolean
  onEditing: (editing: boolean) => void
  editable: boolean
}

export function BriefPanel({
  handle,
  engines,
  brief,
  kit,
  showKit,
  onShowKit,
  sendLabel,
  editing,
  onEditing,
  editable,
}: BriefPanelProps) {
  const { directions, log, phase, stage, mode, run, engineRun } = handle.state
  const next = engineName(engines.next)
  const sent = directions.length > 0 || engineRun !== null
  const form = editing && editable
  // An approved identity has no next run: what was edited waits until there is one.
  const isSettled = phase === 'approved' && !stage.stale
  const changed = sent && !isSettled && (brief.changed || (showKit && kit.changed))
  const title = showKit
    ? 'Brief and brand'
    : sent && !form
      ? `Brief sent to ${engineName(engines.current)}`
      : `Brief for ${next}`

  const own = showKit ? (
    <section key="kit" aria-labelledby={KIT_ID} className={styles.part}>
      <h3 id={KIT_ID} className={styles.heading}>
        Your brand
      </h3>
      {form ? (
        <BrandKitForm handle={handle} draft={kit.value} onDraft={kit.edit} engine={next} />
      ) : (
        <BrandKitSummary kit={isSettled ? kitDraftOf(handle.state.kit) : kit.value} />
      )}
    </section>
  ) : (
    form && (
      <Button key="kit" variant="link" className={styles.ask} onClick={onShowKit}>
        Already have a brand? Add your logo, colors and fonts
      </Button>
    )
  )
  const told = (
    <div key="brief" className={styles.part}>
      {form ? (
        <BriefForm draft={brief.value} onDraft={brief.edit} />
      ) : (
        <BriefShown brief={isSettled ? handle.state.brief : brief.value} />
      )}
    </div>
  )

  return (
    <Pane aria-label="Brief">
      <PaneHead title={title}>
        {editable && sent && phase !== 'not_started' && (
          <Button variant="link" onClick={() => onEditing(!editing)}>
            {editing ? 'Done' : 'Edit'}
          </Button>
        )}
      </PaneHead>
      {/* Each begins at its top. */}
      <PaneBody key={form ? 'form' : 'told'} label={form ? undefined : title} className={styles.body}>
        {mode === 'brand_kit' ? [own, told] : [told, own]}
        {changed && (
          <p className={styles.note}>The edited brief is sent with the next run — use “{sendLabel}”.</p>
        )}
        {run && log.length > 0 && (
          <RunLog lines={log} live={handle.state.working !== null} className={styles.log} />
        )}
      </PaneBody>
    </Pane>
  )
}

const Kv = ({ label, children }: { label: string; children: ReactNode }) => (
  <div>
    <dt className={styles.label}>{label}</dt>
    <dd>{children}</dd>
  </div>
)

const INFERRED = <span className={styles.muted}>Inferred from SPEC.md</span>

const BriefShown = ({ brief }: { brief: Stage03View['brief'] }) => (
  <dl className={styles.facts}>
    <Kv label="Brand name">{brief.brandName}</Kv>
    <Kv label="Category">{brief.category.trim() || INFERRED}</Kv>
    <Kv label="Audience">{brief.audience.trim() || INFERRED}</Kv>
    <Kv label="Tone">
      {brief.tone.length ? (
        <span className={styles.words}>
          {brief.tone.map(word => (
            <Pill key={word}>{word}</Pill>
          ))}
        </span>
      ) : (
        INFERRED
      )}
    </Kv>
    <Kv label="Constraints">
      {brief.constraints.some(each => each.trim()) ? (
        <ul className={styles.constraints}>
          {brief.constraints.map((constraint, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: they may be alike while they are written
            <li key={index}>
              <Icon icon={Check} size={13} className={styles.check} />
              <span>{constraint}</span>
            </li>
          ))}
        </ul>
      ) : (
        <span className={styles.muted}>None</span>
      )}
    </Kv>
  </dl>
)
