/** Who worked in the period, how well, how fast and for how much. */
import type { AgentFigures, MetricsPeriod } from '../../../../main/pipeline/records'
import { formatCount, formatDuration, formatTokens, formatUsd } from '../../../ui/format'
import { Icon, ProgressBar, Table, TBody, TD, TH, THead, TR } from '../../../ui/kit'
import { BAR_TONE, formatPct, PERIOD_DAYS, rateTone } from '../figures'
import { agentDescription, agentIcon, agentName } from './agent-words'
import styles from './agents-table.module.css'

interface AgentsTableProps {
  /**
   * Drawn in the order given. Each agent may appear once at most, since its id is the key of its
   * row.
   */
  agents: readonly AgentFigures[]
  /**
   * Needed for the message of an empty table; the figures are not filtered by it here.
   */
  period: MetricsPeriod
}

/**
 * The header stays when there are no agents, with one row below it that says so. That row's
 * `colSpan` has to equal the number of header cells, so a new column means changing the header,
 * `AgentRow` and the 7 together.
 */
export const AgentsTable = ({ agents, period }: AgentsTableProps) => (
  <Table aria-label="Agents" className={styles.table}>
    <THead>
      <tr>
        <TH>Agent</TH>
        <TH className={styles.model}>Model</TH>
        <TH className={styles.runs}>Runs</TH>
        <TH className={styles.success}>Success</TH>
        <TH className={styles.figure}>Avg. time</TH>
        <TH className={styles.figure}>Tokens</TH>
        <TH className={styles.figure}>Cost</TH>
      </tr>
    </THead>
    <TBody>
      {agents.map(row => (
        <AgentRow key={row.agent} row={row} />
      ))}
      {agents.length === 0 && (
        <TR>
          <TD colSpan={7} className={styles.none}>
            No agent ran in the last {PERIOD_DAYS[period]}.
          </TD>
        </TR>
      )}
    </TBody>
  </Table>
)

/**
 * The cells stand in the order of the header in `AgentsTable`. A success rate of null draws the
 * bar at 0, while its tone, its label and the text beside it are worked out from the null itself,
 * so a missing rate can be told from a real 0. A missing model shows a dash.
 */
function AgentRow({ row }: { row: AgentFigures }) {
  // Also names the progress bar in its label, so that the bars of different rows can be told apart
  // without seeing the table.
  const name = agentName(row.agent, row.name)
  const description = agentDescription(row)
  return (
    <TR>
      <TD>
        <div className={styles.agent}>
          <Icon icon={agentIcon(row.agent)} size={16} className={styles.icon} />
          <div className={styles.words}>
            <div title={name} className={styles.name}>
              {name}
            </div>
            <div title={description} className={styles.description}>
              {description}
            </div>
          </div>
        </div>
      </TD>
      <TD>
        {row.model ? (
          <span title={row.model} className={styles.chip}>
            {row.model}
          </span>
        ) : (
          '—'
        )}
      </TD>
      <TD className={styles.runs}>{formatCount(row.runs)}</TD>
      <TD className={styles.success}>
        <div className={styles.rate}>
          <ProgressBar
            value={row.successRate ?? 0}
            tone={BAR_TONE[rateTone(row.successRate)]}
            label={`${name}: ${formatPct(row.successRate)}`}
          />
          <span>{formatPct(row.successRate)}</span>
        </div>
      </TD>
      <TD className={styles.figure}>{formatDuration(row.avgDurationMs)}</TD>
      <TD className={styles.figure}>{formatTokens(row.tokens)}</TD>
      <TD className={styles.figure}>{formatUsd(row.costUsd)}</TD>
    </TR>
  )
}
