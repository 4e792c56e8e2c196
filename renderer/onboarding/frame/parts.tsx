/** What the steps of the welcome are built from. */
import { ArrowLeft, ArrowRight, SkipForward } from 'lucide-react'
import type { MouseEvent, ReactNode } from 'react'
import { Button, cx, Icon, InlineAlert, type KitIcon, keepInView, RadioCard } from '../../ui/kit'
import styles from './parts.module.css'

export const labelCls = styles.label
/** For what stands at the other end of a label's line, as the free space of a disk. */
export const hintCls = styles.hint

interface WizardStepProps {
  title: string
  subtitle: ReactNode
  footer: ReactNode
  children: ReactNode
}

export const WizardStep = ({ title, subtitle, footer, children }: WizardStepProps) => (
  <>
    <div className={styles.scroll}>
      <div className={styles.column}>
        <h1 ref={focusWhenLost} tabIndex={-1} className={styles.title}>
          {title}
        </h1>
        <p className={styles.subtitle}>{subtitle}</p>
        {children}
      </div>
    </div>
    {footer}
  </>
)

/** The button that led to this step is gone, and the focus with it: keyboard and screen reader begin at the title. */
function focusWhenLost(title: HTMLElement | null) {
  if (document.activeElement === document.body) title?.focus()
}

interface WizardFooterProps {
  /** Words in the place of "Back", which the first step doesn't have. */
  note?: ReactNode
  onBack?: () => void
  onSkip?: () => void
  primary: { label: string; onClick: () => void; busy?: boolean; disabled?: boolean; icon?: KitIcon }
}

export function WizardFooter({ note, onBack, onSkip, primary }: WizardFooterProps) {
  const { label, onClick, busy = false, disabled = false, icon = ArrowRight } = primary
  return (
    <footer className={styles.footer}>
      <div className={cx(styles.column, styles.actions)}>
        {onBack ? (
          <Button
            variant="ghost"
            icon={ArrowLeft}
            disabled={busy}
            onClick={onFirstClick(onBack)}
            className={styles.back}
          >
            Back
          </Button>
        ) : (
          <span className={styles.note}>{note}</span>
        )}
        {onSkip && (
          <Button variant="ghost" icon={SkipForward} disabled={busy} onClick={onFirstClick(onSkip)}>
            Skip this step
          </Button>
        )}
        <Button
          variant="primary"
          iconRight={busy ? undefined : icon}
          loading={busy}
          disabled={disabled}
          onClick={onFirstClick(onClick)}
        >
          {label}
        </Button>
      </div>
    </footer>
  )
}

/** Ignores the second half of a double click: it would press the button of the next step, which nobody has seen yet. */
const onFirstClick = (run: () => void) => (click: MouseEvent) => {
  if (click.detail < 2) run()
}

interface OptionCardProps {
  /** Cards of one name are one choice: selecting one deselects the others. */
  name: string
  selected: boolean
  onSelect: () => void
  title: string
  desc: ReactNode
  tag?: ReactNode
  disabled?: boolean
}

export const OptionCard = ({ name, selected, onSelect, title, desc, tag, disabled }: OptionCardProps) => (
  <RadioCard
    name={name}
    checked={selected}
    disabled={disabled}
    onChange={onSelect}
    title={
      <>
        {title} {tag}
      </>
    }
    description={desc}
  />
)

export const Note = ({ icon, children }: { icon: KitIcon; children: ReactNode }) => (
  <div className={styles.noteBox}>
    <Icon icon={icon} size={14} className={styles.noteIcon} />
    <p>{children}</p>
  </div>
)

export const ErrorBanner = ({ children, onDismiss }: { children: ReactNode; onDismiss?: () => void }) => (
  <InlineAlert ref={keepInView} tone="danger" onDismiss={onDismiss} className={styles.error}>
    {children}
  </InlineAlert>
)
