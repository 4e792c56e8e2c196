/** How the workspace's tools are doing, in two lines, and the way to their screen. */
import { Plug } from 'lucide-react'
import { useNavigate } from 'react-router'
import type { IntegrationsSummary } from '../../../../main/session/records'
import { useIntegrationsChanged } from '../../../integrations/catalog/changes'
import { TOOL_CATALOG } from '../../../integrations/catalog/tools'
import { urgentText } from '../../../integrations/catalog/wording'
import { useApi, useConnectivity } from '../../data'
import { cx, Icon, StatusDot } from '../../kit'
import styles from './sidebar.module.css'

/**
 * Loads a summary of the integrations, turns it into a title, a count and perhaps a note, and
 * shows these on a button that leads to the integrations. `healthTexts` chooses the words from the
 * summary and the connection alone, so it works without React. Folded, only an icon and a coloured
 * dot are left, and the same words move into the tooltip and the accessible name.
 */
export function ToolHealth({ collapsed }: { collapsed: boolean }) {
  const { online } = useConnectivity()
  const { data, reload } = useApi('pipeline.integrationsSummary', () =>
    window.plovin!.pipeline.integrationsSummary(),
  )
  useIntegrationsChanged(reload)
  const navigate = useNavigate()

  const { title, count, note } = healthTexts(data, online)
  // For example "Connected tools 5/14 · 9 not connected". Without a note the filter drops the gap,
  // so no dot is left at the end.
  const summary = [`${title} ${count}`, note?.text].filter(Boolean).join(' · ')
  return (
    <button
      type="button"
      title={collapsed ? summary : undefined}
      aria-label={collapsed ? summary : undefined}
      className={cx(styles.health, collapsed && styles.folded)}
      onClick={() => navigate('/integrations')}
    >
      {collapsed ? (
        <>
          <Icon icon={Plug} size={16} className={styles.quiet} />
          {note && <StatusDot tone={note.tone} className={styles.cornerDot} />}
        </>
      ) : (
        <>
          <span className={styles.healthTitle}>{title}</span>
          <span className={styles.healthCount}>{count}</span>
          {note && (
            <StatusDot tone={note.tone} className={styles.healthNote}>
              {note.text}
            </StatusDot>
          )}
        </>
      )}
    </button>
  )
}

interface Health {
  title: string
  /** How many tools are connected, as "5/14". */
  count: string
  /**
   * Null while online without a summary: there is nothing to say of the tools yet.
   */
  note: { tone: 'success' | 'warning' | 'danger' | 'neutral'; text: string } | null
}

/**
 * Being offline wins over a summary that is already loaded, since its numbers may no longer hold.
 */
export function healthTexts(summary: IntegrationsSummary | null, online: boolean): Health {
  const total = TOOL_CATALOG.length
  // The test is on the summary, not on the number, so no connected tools give "0/14" and only an
  // unknown count gives "—/14".
  const count = `${online && summary ? summary.connected : '—'}/${total}`
  if (!online) return { title: 'Offline', count, note: { tone: 'warning', text: 'Tool checks paused' } }
  return { title: 'Connected tools', count, note: summary && noteOf(summary, total) }
}

/**
 * A tool's problem comes before the count, so it shows even when all tools are connected. An
 * urgent tool without a message doesn't count as one.
 */
function noteOf({ connected, mostUrgent }: IntegrationsSummary, total: number): Health['note'] {
  if (mostUrgent?.message) {
    const tone = mostUrgent.status === 'unreachable' ? 'danger' : 'warning'
    return { tone, text: urgentText(mostUrgent) }
  }
  // `>=` also covers a summary that counts more tools than the catalog has, which would otherwise
  // give a negative number. With 5 of 14 the note is "9 not connected".
  return connected >= total
    ? { tone: 'success', text: 'All tools connected' }
    : { tone: 'neutral', text: `${total - connected} not connected` }
}
