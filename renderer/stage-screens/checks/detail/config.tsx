/** The “Config” tab: with which tool, command and settings the check was run. */
import type { CheckView } from '../../../../main/stages/checks/records'
import { Empty } from './empty'
import styles from './output.module.css'

/**
 * Lists how a check was run as pairs of label and value, or shows a placeholder while it has no
 * config. The fixed rows come first, then the check's own settings.
 */
export function Config({ check: { name, config } }: { check: CheckView }) {
  if (!config) return <Empty>How {name} runs shows here once it has run.</Empty>
  const { tool, command, cwd, files, settings } = config
  // Rows without a value are dropped below: no config files join to an empty string, so that row
  // disappears. Labels serve as React keys and must differ.
  const rows: { label: string; value: string | null; mono?: boolean }[] = [
    { label: 'Tool', value: tool },
    { label: 'Command', value: command, mono: true },
    { label: 'Runs in', value: cwd, mono: true },
    { label: 'Config files', value: files.join('\n'), mono: true },
    ...settings,
  ]
  return (
    <dl className={styles.config}>
      {rows
        .filter(({ value }) => value)
        .map(({ label, value, mono }) => (
          <div key={label}>
            <dt className={styles.label}>{label}</dt>
            <dd className={styles.value}>{mono ? <code>{value}</code> : value}</dd>
          </div>
        ))}
    </dl>
  )
}
