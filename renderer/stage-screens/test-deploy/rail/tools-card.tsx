/** The tools that a deployment needs, and whether each of them answers. */
import { useNavigate } from 'react-router'
import type { Stage08View } from '../../../../main/stages/test-deploy/records'
import { integrationPath } from '../../../integrations/catalog'
import { formatDate, relativeTime } from '../../../ui/format'
import { PaneSection, StatusDot } from '../../../ui/kit'
import { hhmm, isToday } from '../../common/deploy/times'
import styles from './rail.module.css'

/**
 * Lists the tools of the stage as buttons that lead to their integration pages, each with a dot
 * and a short status. ToolsCard calls toolLine for each tool while rendering, and toolLine turns
 * the status and its dates into a text and two colours. Nothing here sets a timer, so relative
 * texts are as old as the last render.
 */
type Tool = Stage08View['tools'][number]

/** How a tool is, in a few words, and in which colours they and the dot before the tool's name are. */
interface ToolLine {
  text: string
  tone: 'neutral' | 'warning' | 'danger'
  /**
   * Separate from tone because the two can differ: a connected tool has a success dot beside
   * neutral text, a required one that isn't connected a neutral dot beside danger text.
   */
  dot: 'success' | 'warning' | 'danger' | 'neutral'
}

/**
 * 24 × 60 × 60 × 1000 milliseconds.
 */
const DAY_MS = 86_400_000

export function toolLine(tool: Tool, now = Date.now()): ToolLine {
  const { status, lastUsedAt, tokenExpiry, since, optional } = tool
  switch (status) {
    case 'connected': {
      const lastUse = lastUsedAt ? `used ${relativeTime(lastUsedAt, now)}` : 'idle'
      return { text: `Connected · ${lastUse}`, tone: 'neutral', dot: 'success' }
    }
    case 'token_expiring': {
      if (!tokenExpiry) return { text: 'Token expiring', tone: 'warning', dot: 'warning' }
      // Rounded up, so 36 hours left gives 1.5 and reads 2d; a token already past its expiry is
      // held at 0d instead of going negative.
      const days = Math.max(0, Math.ceil((Date.parse(tokenExpiry) - now) / DAY_MS))
      return { text: `Token expires in ${days}d`, tone: 'warning', dot: 'warning' }
    }
    case 'unreachable': {
      if (!since) return { text: 'Unreachable', tone: 'danger', dot: 'danger' }
      // A time alone is enough for today; for another day the date follows it.
      const date = isToday(since, now) ? '' : ` · ${formatDate(since)}`
      return { text: `Unreachable since ${hhmm(since)}${date}`, tone: 'danger', dot: 'danger' }
    }
    // Any status not handled above ends here, and only a tool that isn't optional is marked as a
    // danger.
    default:
      return optional
        ? { text: 'Not connected · HTTP checks only', tone: 'neutral', dot: 'neutral' }
        : { text: 'Not connected', tone: 'danger', dot: 'neutral' }
  }
}

export function ToolsCard({ tools }: { tools: readonly Tool[] }) {
  const navigate = useNavigate()
  return (
    <PaneSection title="Tools in this stage" flush>
      <ul>
        {tools.map(tool => {
          const { text, tone, dot } = toolLine(tool)
          return (
            <li key={tool.toolId}>
              <button
                type="button"
                title={`Open ${tool.name} in Integrations`}
                className={styles.tool}
                onClick={() => navigate(integrationPath(tool.toolId))}
              >
                <span className={styles.toolName}>
                  <StatusDot tone={dot} />
                  {tool.name}
                </span>
                <span title={text} data-tone={tone === 'neutral' ? undefined : tone} className={styles.state}>
                  {text}
                </span>
              </button>
            </li>
          )
        })}
      </ul>
    </PaneSection>
  )
}
