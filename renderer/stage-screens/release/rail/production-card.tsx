/** What runs in production, since when, with which setup, and what it can go back to. */
import { Settings, Undo2 } from 'lucide-react'
import type { Stage10View } from '../../../../main/stages/release/records'
import { useMemberName } from '../../../projects/pipeline/stages/members'
import { formatDate, relativeTime } from '../../../ui/format'
import { Button, InlineAlert, type KVItem, KVList } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import { OnlineButton } from '../../common'
import { Environment } from '../../common/deploy/environment'
import { portsLabel } from '../../common/deploy/rows'
import type { LoadedStage10 } from '../use-stage10'
import { hasNewer, nameOf, nextName } from '../words'
import styles from './rail.module.css'

interface ProductionCardProps {
  handle: LoadedStage10
  onSetup: () => void
  onRollback: () => void
}

export function ProductionCard({ handle, onSetup, onRollback }: ProductionCardProps) {
  const { production, image, config, configProblem, phase } = handle.state
  const { hostname, url, live, previous } = production
  const by = useMemberName(live?.by)
  const next = hasNewer(handle.state) ? image : null
  const nextCalled = next && nextName(handle.state, next.version)
  return (
    <Environment
      label="Production card"
      url={live && url}
      address={hostname ?? (live && url ? url : 'No production address yet')}
      versions={[
        {
          text: live && (live.called ?? live.version),
          // Short enough for a small window.
          label: live?.called ? `Live · ${live.version}` : 'Live version',
          none: 'Nothing in production yet',
        },
        {
          text: nextCalled,
          label: next && nextCalled !== next.version ? `Next · ${next.version}` : 'Next version',
          tone: 'accent',
          none: '—',
        },
      ]}
    >
      <KVList items={factsOf(handle.state, by)} />
      {production.noWayBack && <InlineAlert tone="warning">{production.noWayBack}</InlineAlert>}
      <div className={styles.actions}>
        {previous && phase !== 'running' && (
          <StageActionsGuard allow="canDeploy">
            <OnlineButton size="sm" icon={Undo2} disabled={handle.busy} onClick={onRollback}>
              Roll back to {nameOf(handle.state, previous.version)}
            </OnlineButton>
          </StageActionsGuard>
        )}
        {!config && configProblem === null && (phase !== 'locked' || live) && (
          <StageActionsGuard allow="canDeploy">
            <Button size="sm" icon={Settings} disabled={handle.busy} onClick={onSetup}>
              Set up production
            </Button>
          </StageActionsGuard>
        )}
      </div>
    </Environment>
  )
}

const HEALTH_TONE: Partial<Record<string, KVItem['tone']>> = { healthy: 'success', degraded: 'danger' }

export function factsOf(state: Stage10View, by: string | null): KVItem[] {
  const { production, route, config, variables, lastRollback } = state
  const { live, previous, health } = production
  const ports =
    config &&
    (config.ports.length
      ? portsLabel(config.ports)
      : `${config.containerPort}→${config.autoHostPorts.join(' / ')} · auto`)
  const names = [
    variables?.inherited.length && `${variables.inherited.length} from test`,
    variables?.own.length && `${variables.own.length} set for production`,
  ]
  const facts: (KVItem | false | null)[] = [
    live && {
      key: 'Deployed',
      value: [live.at && `${formatDate(live.at)} · ${relativeTime(live.at)}`, by].filter(Boolean).join(' · '),
    },
    live && { key: 'Health', value: health, tone: HEALTH_TONE[health] },
    route === 'docker' && ports !== null && { key: 'Ports', value: ports, mono: true },
    names.some(Boolean) && { key: 'Variables', value: names.filter(Boolean).join(' · ') },
    previous && {
      key: 'Rollback to',
      mono: true,
      value: `${nameOf(state, previous.version)} · until ${formatDate(previous.until)}`,
    },
    lastRollback && {
      key: 'Last rollback',
      value: `${nameOf(state, lastRollback.version)} · ${lastRollback.by ?? 'a member'} · ${relativeTime(lastRollback.at)}`,
    },
  ]
  return facts.filter(fact => !!fact)
}
