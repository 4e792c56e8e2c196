/** The banner at the top of the page, which says what OpenCode runs on at the moment. */
import { Bot, TriangleAlert } from 'lucide-react'
import { Icon, Pill } from '../../ui/kit'
import styles from './models.module.css'
import type { OpencodeSummary } from './opencode-summary'

/** Whether turns cost Plovin credits. Of an Ollama server on another machine, that isn't known. */
const CREDITS = {
  plovin: { tone: 'accent', label: 'Plovin credits' },
  none: { tone: 'success', label: 'No Plovin credits' },
  unknown: { tone: 'neutral', label: 'Remote server' },
} as const

export function SummaryBanner({ summary }: { summary: OpencodeSummary }) {
  const { provider, model, title, detail, credits, fallback, standIn } = summary
  return (
    <section aria-label="What OpenCode runs on" className={styles.summary}>
      <span data-tone={provider ? 'accent' : 'warning'} className={styles.sign}>
        <Icon icon={provider ? Bot : TriangleAlert} size={16} />
      </span>
      <div className={styles.words}>
        <div className={styles.head}>
          <h2 className={styles.title}>{title}</h2>
          {standIn && <Pill tone="warning">Fallback in use</Pill>}
          {credits && <Pill tone={CREDITS[credits].tone}>{CREDITS[credits].label}</Pill>}
          <Pill tone="outline">{fallback}</Pill>
        </div>
        <p className={styles.text}>{detail}</p>
      </div>
      {model && (
        <div className={styles.model}>
          <p className={styles.caption}>Model</p>
          <p className={styles.modelName}>{model}</p>
        </div>
      )}
    </section>
  )
}
