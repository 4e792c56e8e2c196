/** The head of stage 10: what goes out with which tools, and what the release waits for. */
import {
  BadgeCheck,
  CalendarClock,
  CircleX,
  Container,
  ExternalLink,
  FileInput,
  GitCommitHorizontal,
  Hand,
  Hash,
  LoaderCircle,
  Lock,
  OctagonAlert,
  Server,
  Settings,
  TriangleAlert,
} from 'lucide-react'
import type { DeployRoute } from '../../../main/deploy/records'
import type { Stage10View } from '../../../main/stages/release/records'
import { OS, pad2, uncapitalized, when } from '../../ui/format'
import {
  Button,
  GateCard,
  type GateCardProps,
  type HeaderItem,
  StageRunHeader,
  StalePill,
  StatusPill,
} from '../../ui/kit'
import { useStageAccess } from '../../ui/session'
import { Elapsed, shortSha, TurnBadge } from '../common'
import type { LoadedStage10 } from './use-stage10'
import { afterCut, isShowingRelease, isThrough, nameOf, otherUpstream } from './words'

export function Header10({ handle }: { handle: LoadedStage10 }) {
  const { stage, phase, production, schedule } = handle.state
  const { canDeploy } = useStageAccess()
  return (
    <StageRunHeader
      number={stage.number}
      title={stage.name}
      badge={
        <>
          {phase === 'scheduled' && schedule?.overdue ? (
            <StatusPill tone="warning" icon={CalendarClock} label="Not released" />
          ) : phase === 'locked' && production.live ? (
            <StatusPill
              tone="success"
              icon={BadgeCheck}
              label={`${nameOf(handle.state, production.live.version)} is live`}
            />
          ) : (
            <TurnBadge view={handle.state} />
          )}
          {stage.stale && <StalePill />}
        </>
      }
      meta={metaOf(handle.state)}
      gate={<GateCard {...gateOf(handle.state, canDeploy, handle.openProduction)} />}
    />
  )
}

const CLOUDFLARE = (tools: readonly string[]) => (tools.includes('cloudflare') ? ' · Cloudflare' : '')

const TOOLS: Record<DeployRoute, (tools: readonly string[]) => string> = {
  docker: () => 'Docker · Nginx Proxy Manager · Cloudflare',
  vercel: tools => `Vercel${CLOUDFLARE(tools)}`,
  github_actions: tools => `GitHub Actions${CLOUDFLARE(tools)}`,
}

export function metaOf(state: Stage10View): HeaderItem[] {
  const { run, nextRunNumber, route, stage, upstream, image, phase, production } = state
  const isBegun = run && run.status !== 'queued' && isShowingRelease(state)
  const other = otherUpstream(state)
  const input = other ? other.artifactName || other.name : 'Validation-report.md'
  const items: (HeaderItem | null)[] = [
    phase === 'locked' && production.live
      ? null
      : { icon: Hash, label: `Run #${isBegun ? run.number : `${nextRunNumber} (not started)`}` },
    { icon: Container, label: TOOLS[route](stage.tools) },
    upstream && {
      icon: FileInput,
      label: `Input: ${input} (${upstream.status === 'done' ? 'approved' : 'not approved'})`,
    },
    image &&
      (route === 'docker'
        ? { icon: Server, label: `Image: ${image.name}`, mono: true }
        : {
            icon: GitCommitHorizontal,
            label: `Commit: ${image.commit ? shortSha(image.commit) : image.version}`,
            mono: true,
          }),
  ]
  return items.filter(item => item !== null)
}

const SET_UP: Record<DeployRoute, string> = {
  docker: 'Give the production address (and check the Docker host in Integrations) before the first release.',
  vercel: 'Give the production address (and authorize Vercel in Integrations) before the first release.',
  github_actions:
    'Give the production address (and connect GitHub Actions in Integrations) before the first release.',
}

export function gateOf(state: Stage10View, canDeploy: boolean, onOpen: () => void): GateCardProps {
  const { phase, route, preflight, preflightPassed, blockers, schedule, outcome, error, production } = state
  switch (phase) {
    case 'ready': {
      const back = production.live ? '; the previous image stays available for a one-click rollback' : ''
      return canDeploy
        ? {
            icon: Hand,
            title: preflightPassed ? 'Pre-flight passed · waiting for you' : 'Pre-flight is under way',
            description: `Production deploys never start automatically: “Deploy to production” asks you to confirm${back}.`,
          }
        : {
            icon: Hand,
            title: preflightPassed ? 'Pre-flight passed · waiting for a builder' : 'Pre-flight is under way',
            description: `A product builder or an admin confirms the production deploy${back}.`,
          }
    }
    case 'blocked': {
      const failed = preflight.find(({ passed }) => passed === false)
      return {
        icon: OctagonAlert,
        tone: 'danger',
        title: failed ? `Pre-flight failed: ${failed.label}` : 'Not ready for production',
        description: failed?.detail ?? blockers[0] ?? 'Fix what the checklist shows.',
      }
    }
    case 'setup':
      return {
        icon: Settings,
        tone: 'warning',
        title: canDeploy ? 'Set up production' : 'Production isn’t set up yet',
        description: canDeploy
          ? SET_UP[route]
          : 'A product builder or an admin gives the production address before the first release.',
      }
    case 'scheduled':
      return schedule?.overdue
        ? {
            icon: CalendarClock,
            title: 'Scheduled release waiting for you',
            description: 'Its time passed while Plovin was closed: deploy it now or cancel it.',
          }
        : {
            icon: CalendarClock,
            title: `Scheduled for ${when(schedule?.at)}`,
            description: `It deploys at that time with Plovin open on ${OS.thisDevice}.`,
          }
    case 'running':
      return runningGate(state)
    case 'failed':
      return {
        icon: CircleX,
        tone: 'danger',
        title: outcome?.title ?? 'The release stopped',
        description: outcome?.body ?? error,
      }
    case 'interrupted':
      return {
        icon: TriangleAlert,
        tone: 'warning',
        title: 'A release stopped mid-way',
        description: `${isLeft(state) ? 'Nobody works on it any more' : 'The app quit while it ran'}. ${waysOn(state)}`,
      }
    case 'live': {
      const { live, previous, url, hostname } = production
      return {
        icon: BadgeCheck,
        tone: 'success',
        title: `${live?.called ?? live?.version ?? 'The release'} is in production`,
        description: (
          <>
            <p>
              {previous
                ? `${nameOf(state, previous.version)} stays available for a one-click rollback.`
                : 'The project is in production.'}
            </p>
            {url && (
              <Button variant="link" iconRight={ExternalLink} title={url} onClick={onOpen}>
                Open {hostname ?? 'production'}
              </Button>
            )}
          </>
        ),
      }
    }
    default: {
      const other = otherUpstream(state)
      const what = other ? `stage ${pad2(other.number)} (${other.name})` : 'the validation'
      return {
        icon: Lock,
        tone: 'neutral',
        title: other ? `Waiting for stage ${pad2(other.number)}` : 'Waiting for the validation',
        description: production.live
          ? `The next version goes out once ${what} is approved. ${nameOf(state, production.live.version)} can be set up and redeployed meanwhile.`
          : `Production opens once ${what} is approved.`,
      }
    }
  }
}

/** The run's member has left or may only look by now: the application that worked on it may well be open. */
const isLeft = ({ run }: Stage10View): boolean => run?.status === 'running' && !run.drive

/** In the words of the buttons: “Roll back” leads to an older version than the one that was live. */
function waysOn(state: Stage10View): string {
  if (isThrough(state)) return 'Its last step is done: finish the release.'
  const { undo, isWayBack, canRetry } = afterCut(state)
  if (!canRetry) return `${undo}.`
  return isWayBack ? `Retry, or ${uncapitalized(undo)}.` : `${undo}, or retry.`
}

function runningGate({ working, deployment, redeploy, production, releases }: Stage10View): GateCardProps {
  const kind = working?.kind ?? (deployment?.rollbackOf ? 'rollback' : 'deploy')
  const version = redeploy?.version ?? production.live?.version
  const titles = {
    deploy: 'Deploying to production',
    redeploy: `Redeploying ${version ? nameOf({ releases }, version) : 'the live version'}`,
    rollback: 'Rolling back',
    undo: 'Putting production back',
  }
  return {
    icon: LoaderCircle,
    spin: true,
    title: titles[kind],
    description: (
      <>
        {kind === 'undo' ? 'Undoing what the last release changed' : working?.activity || 'Working…'}
        {working && (
          <>
            {' '}
            · <Elapsed since={working.since} />
          </>
        )}
      </>
    ),
  }
}
