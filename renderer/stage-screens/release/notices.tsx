/** What has to be said over the steps: what couldn't be put back, a release at a time, how the last one went. */
import { CalendarClock, RefreshCw, Rocket, X } from 'lucide-react'
import { CONFIRM_WORD } from '../../../common/deployments'
import type { PostValidation, Stage10View } from '../../../main/stages/release/records'
import { OS, when } from '../../ui/format'
import { Button, InlineAlert, type NoticeTone } from '../../ui/kit'
import { StageActionsGuard } from '../../ui/session'
import { OnlineButton, SetupProblem, WayOn } from '../common'
import { Leftovers } from './leftovers'
import type { LoadedStage10 } from './use-stage10'
import { awaited, nameOf, nextName } from './words'

interface Notices10Props {
  handle: LoadedStage10
  onRedeploy: () => void
}

export function Notices10({ handle, onRedeploy }: Notices10Props) {
  const { phase, working, error, configProblem, redeploy, outcome, postValidation, leftovers } = handle.state
  return (
    <>
      {leftovers.length > 0 && <Leftovers leftovers={leftovers} cutOff={phase === 'interrupted'} />}
      {/* How a release has failed stands at the head. */}
      {error !== null && !working && !(phase === 'failed' && outcome) && (
        <InlineAlert
          tone="danger"
          title={phase === 'failed' ? 'The release didn’t go out' : undefined}
          actions={<WayOn way={handle.state.way} />}
        >
          {error}
        </InlineAlert>
      )}
      <SetupProblem handle={handle} problem={configProblem} />
      <ScheduleBanner handle={handle} />
      {redeploy && !working && <SetupChanged handle={handle} redeploy={redeploy} onRedeploy={onRedeploy} />}
      {outcome && outcome.tone !== 'success' && phase !== 'failed' && !working && (
        <InlineAlert tone={outcome.tone} title={outcome.title}>
          {outcome.body}
        </InlineAlert>
      )}
      {postValidation && (
        <InlineAlert tone={VALIDATION_TONE[postValidation.status]}>
          <strong>Validation on production</strong> · {validationText(postValidation)}
        </InlineAlert>
      )}
    </>
  )
}

interface SetupChangedProps extends Notices10Props {
  redeploy: NonNullable<Stage10View['redeploy']>
}

/** The setup of another computer is none that the live version should get: nobody is led to that. */
function SetupChanged({ handle, redeploy, onRedeploy }: SetupChangedProps) {
  const { changed, isFromHere } = redeploy
  const version = nameOf(handle.state, redeploy.version)
  if (!changed?.length) return null
  const changes = changed.join(' · ')
  if (!isFromHere) {
    return (
      <InlineAlert tone="info" title={`Production is set up otherwise on ${OS.thisDevice}`}>
        {version} went out from another one. From here, the next release or redeploy would change this:{' '}
        {changes}.
      </InlineAlert>
    )
  }
  return (
    <InlineAlert
      tone="info"
      icon={RefreshCw}
      title={`The production setup changed since ${version} went live`}
      actions={
        <StageActionsGuard allow="canDeploy">
          <OnlineButton size="sm" icon={RefreshCw} disabled={handle.isUnavailable} onClick={onRedeploy}>
            Redeploy {version}
          </OnlineButton>
        </StageActionsGuard>
      }
    >
      {changes}. The live release still runs with what it started with: redeploy it to apply the change.
    </InlineAlert>
  )
}

const VALIDATION_TONE: Record<PostValidation['status'], NoticeTone> = {
  skipped: 'info',
  running: 'info',
  passed: 'success',
  failed: 'warning',
}

export function validationText({ status, passed, total, note }: PostValidation): string {
  if (status === 'running') {
    return `Running the validation scenarios on production… ${passed} of ${total} passed so far.`
  }
  if (status === 'skipped') return note ?? 'Skipped.'
  return [`${passed} of ${total} scenarios passed on production.`, note].filter(Boolean).join(' ')
}

function ScheduleBanner({ handle }: { handle: LoadedStage10 }) {
  const { schedule, image, phase } = handle.state
  if (!schedule) return null
  const { at, version, options, overdue } = schedule
  const replaced = image !== null && image.version !== version
  const locked = phase === 'locked'
  const facts = [
    `Confirmed with ${CONFIRM_WORD}`,
    options.runFullValidation && 'validation on production after the switch',
    options.keepOldContainer24h && 'the old container kept 24 h',
  ]
  return (
    <InlineAlert
      tone={overdue || replaced || locked ? 'warning' : 'info'}
      icon={CalendarClock}
      title={
        overdue
          ? `The release scheduled for ${when(at)} didn’t run`
          : `${replaced ? version : nextName(handle.state, version)} deploys to production at ${when(at)}`
      }
      actions={
        <StageActionsGuard allow="canDeploy">
          {overdue && !replaced && !locked && (
            <OnlineButton
              size="sm"
              variant="primary"
              icon={Rocket}
              disabled={handle.isUnavailable}
              onClick={handle.runScheduled}
            >
              Deploy now
            </OnlineButton>
          )}
          <Button
            size="sm"
            variant="ghost"
            icon={X}
            disabled={handle.isUnavailable}
            onClick={handle.cancelSchedule}
          >
            Cancel schedule
          </Button>
        </StageActionsGuard>
      }
    >
      {replaced
        ? `${image.version} has passed the test environment since. Only ${version} was confirmed: cancel this and ${overdue ? 'deploy' : 'schedule'} anew.`
        : locked
          ? `New code was approved since: it can’t go out before ${awaited(handle.state)} is approved again.`
          : overdue
            ? 'Plovin was closed at that time. Nothing deploys late on its own.'
            : `${facts.filter(Boolean).join(' · ')}.`}
    </InlineAlert>
  )
}
