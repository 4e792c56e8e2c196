/** The card that tells what runs in production, since when and with which setup, and leads back to the last version. */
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
import { hasNewerVersion, nameOf, nextVersionName } from '../words'
import styles from './rail.module.css'

/**
 * Both callbacks only ask the parent to act: the card itself neither saves a setup nor starts a
 * rollback.
 */
interface ProductionCardProps {
  handle: LoadedStage10
  onSetup: () => void
  onRollback: () => void
}

/**
 * Joins what is live with what comes next. The setup button here appears only while there is no
 * `config`; once there is one, the link in the head of Rail takes over, so the two never show
 * together.
 */
export function ProductionCard({ handle, onSetup, onRollback }: ProductionCardProps) {
  const { production, image, config, configProblem, phase } = handle.state
  const { hostname, url, live, previous } = production
  // A hook, so it has to run on every render, also when nothing is live and there is no member to
  // look up.
  const deployedBy = useMemberName(live?.by)
  // An image alone doesn’t make a next version: without a newer one this is null, and the second
  // column shows its dash.
  const nextVersion = hasNewerVersion(handle.state) ? image : null
  // Stays null without a next version. If the name differs from the plain version, the label below
  // shows that version too, so that both can be read.
  const nextLabel = nextVersion && nextVersionName(handle.state, nextVersion.version)
  // The address can be shown before the first release, as `hostname` doesn’t depend on it, but it
  // becomes a link only with a live version. Rolling back needs a previous version and is hidden
  // while a release runs. Setting up is hidden in a locked phase unless something is live already.
  return (
    <Environment
      label="Production card"
      url={live && url}
      address={hostname ?? (live && url ? url : 'No production address yet')}
      versions={[
        {
          text: live && (live.called ?? live.version),
          // The label has to be short, for small windows.
          label: live?.called ? `Live · ${live.version}` : 'Live version',
          none: 'Nothing in production yet',
        },
        {
          text: nextLabel,
          label:
            nextVersion && nextLabel !== nextVersion.version
              ? `Next · ${nextVersion.version}`
              : 'Next version',
          tone: 'accent',
          none: '—',
        },
      ]}
    >
      <KVList items={factsOf(handle.state, deployedBy)} />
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

/**
 * Partial, because other health values are possible: they get no tone and are shown plainly.
 */
const HEALTH_TONE: Partial<Record<string, KVItem['tone']>> = { healthy: 'success', degraded: 'danger' }

/** `deployedBy`: the name of the member who released the live version. */
export function factsOf(state: Stage10View, deployedBy: string | null): KVItem[] {
  // Each row is built or left out on its own, so the list can be empty, as before any setup or
  // release.
  const { production, route, config, variables, lastRollback } = state
  const { live, previous, health } = production
  // Null without a setup, which the row for the ports checks below. That row also needs the
  // `docker` route.
  const ports = config && portsText(config)
  // An entry is a text, or 0 or undefined when there is nothing to count. With 3 inherited and
  // none of its own, the row reads "3 from test"; with neither, `some` leaves it out.
  const variableCounts = [
    variables?.inherited.length && `${variables.inherited.length} from test`,
    variables?.own.length && `${variables.own.length} set for production`,
  ]
  // The order here is the order on the card. A condition that fails leaves false or null in its
  // place.
  const facts: (KVItem | false | null)[] = [
    live && {
      key: 'Deployed',
      value: [live.at && `${formatDate(live.at)} · ${relativeTime(live.at)}`, deployedBy]
        .filter(Boolean)
        .join(' · '),
    },
    live && { key: 'Health', value: health, tone: HEALTH_TONE[health] },
    route === 'docker' && ports !== null && { key: 'Ports', value: ports, mono: true },
    variableCounts.some(Boolean) && { key: 'Variables', value: variableCounts.filter(Boolean).join(' · ') },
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
  // Takes out the places of rows that don’t apply, so that callers get only real items.
  return facts.filter(fact => !!fact)
}

/**
 * Typed ports win over the automatic pair. With no ports, container port 3000 and the pair 3100
 * and 3101, this gives "3000→3100 / 3101 · auto".
 */
const portsText = ({ ports, containerPort, autoHostPorts }: NonNullable<Stage10View['config']>): string =>
  ports.length ? portsLabel(ports) : `${containerPort}→${autoHostPorts.join(' / ')} · auto`
