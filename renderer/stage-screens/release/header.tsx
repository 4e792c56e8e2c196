/** The head of stage 10: facts of the next or newest release, and the gate card, which tells what production waits for. */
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
import {
  areStepsDone,
  awaitedStage,
  isShowingRelease,
  nameOf,
  upstreamUnlessValidation,
  waysAfterInterruption,
} from './words'

/**
 * The badge, the facts and the gate card are all worked out from the same state on each render,
 * and nothing is kept here. `gateOf` is a plain function and can’t use hooks, so the user’s right
 * to deploy is read here and handed to it.
 */
export function Header10({ handle }: { handle: LoadedStage10 }) {
  const { stage } = handle.state
  const { canDeploy } = useStageAccess()
  return (
    <StageRunHeader
      number={stage.number}
      title={stage.name}
      badge={
        <>
          <ReleaseBadge state={handle.state} />
          {stage.stale && <StalePill />}
        </>
      }
      meta={metaOf(handle.state)}
      gate={<GateCard {...gateOf(handle.state, canDeploy, handle.openProduction)} />}
    />
  )
}

/**
 * Handles the two cases where the phase alone would mislead, and leaves the rest to the shared
 * badge.
 */
function ReleaseBadge({ state }: { state: Stage10View }) {
  const { phase, production, schedule } = state
  // A schedule whose time has passed without a release. One that is still ahead falls through to
  // the shared badge.
  if (phase === 'scheduled' && schedule?.overdue) {
    return <StatusPill tone="warning" icon={CalendarClock} label="Not released" />
  }
  // The stage waits for the next version while an earlier one is in production, so the badge tells
  // of that one instead of showing a locked stage.
  if (phase === 'locked' && production.live) {
    const label = `${nameOf(state, production.live.version)} is live`
    return <StatusPill tone="success" icon={BadgeCheck} label={label} />
  }
  return <TurnBadge view={state} />
}

/**
 * The separator belongs to the text, so a list without Cloudflare adds nothing at all.
 */
const cloudflarePart = (tools: readonly string[]) => (tools.includes('cloudflare') ? ' · Cloudflare' : '')

/**
 * A record over `DeployRoute`, so a new route doesn’t compile until it has a text. Docker’s text
 * is fixed, while the other two name Cloudflare only if the stage lists it.
 */
const TOOLS: Record<DeployRoute, (tools: readonly string[]) => string> = {
  docker: () => 'Docker · Nginx Proxy Manager · Cloudflare',
  vercel: tools => `Vercel${cloudflarePart(tools)}`,
  github_actions: tools => `GitHub Actions${cloudflarePart(tools)}`,
}

/** The facts in the head: the run, the tools, the document that it starts from, and the version. */
export function metaOf(state: Stage10View): HeaderItem[] {
  const { run, nextRunNumber, route, stage, upstream, image, phase, production } = state
  // A run that is missing or still queued doesn’t count as shown, and neither does one while the
  // page isn’t showing a release. The label then gives the number that the next run will get, such
  // as “Run #52 (not started)”.
  const isRunShown = run && run.status !== 'queued' && isShowingRelease(state)
  const runLabel = isRunShown ? `Run #${run.number}` : `Run #${nextRunNumber} (not started)`
  const otherStage = upstreamUnlessValidation(state)
  // `||` and not `??`, so that an empty artifact name also gives way to the name of the stage.
  const input = otherStage ? otherStage.artifactName || otherStage.name : 'Validation-report.md'
  // Facts that don’t apply stand as null to keep the order of the others. The run is left out
  // while the stage is locked with a version live. Docker shows the name of the image, the other
  // routes the commit, or the version if no commit is known.
  const items: (HeaderItem | null)[] = [
    phase === 'locked' && production.live ? null : { icon: Hash, label: runLabel },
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
  // Drops the gaps, and narrows the type to `HeaderItem` as well.
  return items.filter(item => item !== null)
}

/**
 * Shown only to those who can deploy. Others read in `gateOf` who gives the address.
 */
const SETUP_HINT: Record<DeployRoute, string> = {
  docker: 'Give the production address (and check the Docker host in Integrations) before the first release.',
  vercel: 'Give the production address (and authorize Vercel in Integrations) before the first release.',
  github_actions:
    'Give the production address (and connect GitHub Actions in Integrations) before the first release.',
}

/**
 * Turns the phase into the words of the gate card. `canDeploy` changes only the wording here and
 * holds nobody back. `onOpen` is used in the live phase alone.
 */
export function gateOf(state: Stage10View, canDeploy: boolean, onOpen: () => void): GateCardProps {
  const { phase, route, preflight, preflightPassed, blockers, schedule, outcome, error, production } = state
  switch (phase) {
    case 'ready': {
      const approver = canDeploy ? 'you' : 'a builder'
      // Empty before the first release, when there is no image to return to.
      const rollbackNote = production.live
        ? '; the previous image stays available for a one-click rollback'
        : ''
      return {
        icon: Hand,
        title: preflightPassed ? `Pre-flight passed · waiting for ${approver}` : 'Pre-flight is under way',
        description: canDeploy
          ? `Production deploys never start automatically: “Deploy to production” asks you to confirm${rollbackNote}.`
          : `A product builder or an admin confirms the production deploy${rollbackNote}.`,
      }
    }
    case 'blocked': {
      // Only an explicit false counts as failed, and the first such row gives its label and
      // detail. With none, the first blocker is the description, and after that a general hint.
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
          ? SETUP_HINT[route]
          : 'A product builder or an admin gives the production address before the first release.',
      }
    case 'scheduled':
      // An overdue schedule asks the user to act, while one ahead of its time only says when it
      // deploys.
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
      // The outcome tells more than the bare error, so the error is used only without one.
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
        description: `${whyInterrupted(state)}. ${waysOnText(state)}`,
      }
    case 'live': {
      const { live, previous, url, hostname } = production
      // The title prefers the name in `called` to the version. The link needs a `url`, so it is
      // missing as long as production has none.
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
    // Takes the locked phase and any other without a case of its own, so a new phase would show up
    // here as waiting, with no error from the compiler.
    default: {
      const otherStage = upstreamUnlessValidation(state)
      return {
        icon: Lock,
        tone: 'neutral',
        title: otherStage ? `Waiting for stage ${pad2(otherStage.number)}` : 'Waiting for the validation',
        description: production.live
          ? `The next version goes out once ${awaitedStage(state)} is approved. ${nameOf(state, production.live.version)} can be set up and redeployed meanwhile.`
          : `Production opens once ${awaitedStage(state)} is approved.`,
      }
    }
  }
}

/**
 * A run without a driver was taken from its member, who has left the workspace or may only look by now. Their application
 * may well be open still.
 */
const whyInterrupted = ({ run }: Stage10View): string =>
  run?.status === 'running' && !run.drive ? 'Nobody works on it any more' : 'The app quit while it ran'

/** Names the buttons that lead on. The primary one comes first. */
function waysOnText(state: Stage10View): string {
  // Has to come first: once the last step is done, neither a retry nor an undo is what leads on.
  if (areStepsDone(state)) return 'Its last step is done: finish the release.'
  const { undoLabel, isRollback, canRetry } = waysAfterInterruption(state)
  if (!canRetry) return `${undoLabel}.`
  // A rollback is best carried through, so retrying comes first there. For a deploy the undo comes
  // first. The undo label is a button’s text with a capital, which is lowered in the middle of the
  // sentence.
  return isRollback ? `Retry, or ${uncapitalized(undoLabel)}.` : `${undoLabel}, or retry.`
}

function runningGate({ working, deployment, redeploy, production, releases }: Stage10View): GateCardProps {
  // Without `working`, as in a release on another computer, the kind is read from the deployment.
  // That can tell only a rollback from a deploy, so "redeploy" and "undo" need `working`.
  const kind = working?.kind ?? (deployment?.rollbackOf ? 'rollback' : 'deploy')
  const version = redeploy?.version ?? production.live?.version
  // All four titles are built whatever the kind, so the one for a redeploy has to cope with a
  // missing version even during a first deploy.
  const titles = {
    deploy: 'Deploying to production',
    redeploy: `Redeploying ${version ? nameOf({ releases }, version) : 'the live version'}`,
    rollback: 'Rolling back',
    undo: 'Putting production back',
  }
  // An undo gets a fixed description, and an empty activity counts as none. The elapsed time
  // appears only with `working`, which holds the start.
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
