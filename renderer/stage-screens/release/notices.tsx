/** The notices over the steps: what couldn’t be undone, what has failed, a scheduled release, and a changed setup. */
import { CalendarClock, RefreshCw, Rocket, X } from 'lucide-react'
import { CONFIRM_WORD } from '../../../common/deployments'
import type { PostValidation, Stage10View } from '../../../main/stages/release/records'
import { OS, when } from '../../ui/format'
import { Button, InlineAlert, type NoticeTone } from '../../ui/kit'
import { StageActionsGuard } from '../../ui/session'
import { OnlineButton, SetupProblem, WayOn } from '../common'
import { Leftovers } from './leftovers'
import type { LoadedStage10 } from './use-stage10'
import { awaitedStage, nameOf, nextVersionName } from './words'

/**
 * `handle` carries both the state that the notices read and the actions that their buttons start.
 * `onRedeploy` is the exception: it comes from the parent, and only the notice about a changed
 * setup uses it.
 */
interface Notices10Props {
  handle: LoadedStage10
  onRedeploy: () => void
}

/**
 * Each notice has its own condition, so several can stand together. `phase`, `outcome` and
 * `working` keep them from telling the same thing twice: a failed phase with an outcome shows
 * neither the error nor the outcome here, while a failed phase without one shows the error under
 * its own title. Error, outcome and changed setup also wait while something is being worked on;
 * the schedule and the validation don’t.
 */
export function Notices10({ handle, onRedeploy }: Notices10Props) {
  const { phase, working, error, configProblem, redeploy, outcome, postValidation, leftovers } = handle.state
  return (
    <>
      {leftovers.length > 0 && <Leftovers leftovers={leftovers} isUntried={phase === 'interrupted'} />}
      {/* The gate card tells already how a release has failed. */}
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

/**
 * Tells that production is set up differently than when the live version started. Only changes made on the computer that
 * released it can be applied with a click: those of another one may not be meant for the live version.
 */
function SetupChanged({ handle, redeploy, onRedeploy }: SetupChangedProps) {
  // `isFromHere` decides between a plain notice and one with a button, and `changed` holds the
  // texts that both of them list.
  const { changed, isFromHere } = redeploy
  const version = nameOf(handle.state, redeploy.version)
  // `redeploy` can be there with no changes in it. A missing list and an empty one both end here,
  // before a title is shown with nothing under it.
  if (!changed?.length) return null
  const changesText = changed.join(' · ')
  // This case has no action on purpose: a redeploy from here would carry this computer’s setup to
  // the live version, so the text only tells what would change.
  if (!isFromHere) {
    return (
      <InlineAlert tone="info" title={`Production is set up otherwise on ${OS.thisDevice}`}>
        {version} went out from another one. From here, the next release or redeploy would change this:{' '}
        {changesText}.
      </InlineAlert>
    )
  }
  // The button only calls `onRedeploy`; nothing is deployed by this component itself. Members
  // without the `canDeploy` permission still get the text, since the guard wraps the button alone.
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
      {changesText}. The live release still runs with what it started with: redeploy it to apply the change.
    </InlineAlert>
  )
}

/**
 * A failed validation warns and isn’t shown as danger, since it runs on a version that is already
 * in production. The Record type makes a new status without a tone a type error.
 */
const VALIDATION_TONE: Record<PostValidation['status'], NoticeTone> = {
  skipped: 'info',
  running: 'info',
  passed: 'success',
  failed: 'warning',
}

/**
 * Passed and failed share the last sentence and differ only in the tone from VALIDATION_TONE. With
 * 3 of 5 passed and the note "Two timed out.", it reads "3 of 5 scenarios passed on production.
 * Two timed out."
 */
export function validationText({ status, passed, total, note }: PostValidation): string {
  if (status === 'running') {
    return `Running the validation scenarios on production… ${passed} of ${total} passed so far.`
  }
  // The counts say nothing about a run that was skipped, so the note stands alone here.
  if (status === 'skipped') return note ?? 'Skipped.'
  // Filtering drops a missing note, so that no space is left at the end.
  return [`${passed} of ${total} scenarios passed on production.`, note].filter(Boolean).join(' ')
}

/**
 * Three things can stand against a schedule: its time has passed, another version has come up, or
 * the phase is locked. Each turns the tone to warning, and they can hold at once, so the order of
 * the checks in `title` and `text` decides which one is told.
 */
function ScheduleBanner({ handle }: { handle: LoadedStage10 }) {
  const { schedule, image, phase } = handle.state
  if (!schedule) return null
  const { at, version, options, overdue } = schedule
  // Null when there is no image or when it is the scheduled one. The versions are only compared
  // for being different: with v5 scheduled and v6 as the image, this is v6.
  const newerVersion = image !== null && image.version !== version ? image.version : null
  const isLocked = phase === 'locked'

  function title() {
    // A schedule that was missed is titled as such whatever else holds, as the other title
    // promises a deployment still to come.
    if (overdue) return `The release scheduled for ${when(at)} didn’t run`
    // `nextVersionName` is only asked while the scheduled version is still the one that comes
    // next. Otherwise the version is shown as it was stored.
    const name = newerVersion ? version : nextVersionName(handle.state, version)
    return `${name} deploys to production at ${when(at)}`
  }

  function text() {
    // This comes first because it makes the schedule pointless, overdue or not: the confirmation
    // was for the other version. Only the last word depends on `overdue`.
    if (newerVersion) {
      return `${newerVersion} has passed the test environment since. Only ${version} was confirmed: cancel this and ${overdue ? 'deploy' : 'schedule'} anew.`
    }
    // This has to come before the overdue text, since a missed release can’t be made up for while
    // the stage is locked.
    if (isLocked) {
      return `New code was approved since: it can’t go out before ${awaitedStage(handle.state)} is approved again.`
    }
    if (overdue) return 'Plovin was closed at that time. Nothing deploys late on its own.'
    // Options that are off leave `false` in the list, which is filtered out below. With only the
    // validation chosen, two facts remain, joined by a dot.
    const facts = [
      `Confirmed with ${CONFIRM_WORD}`,
      options.runFullValidation && 'validation on production after the switch',
      options.keepOldContainer24h && 'the old container kept 24 h',
    ]
    return `${facts.filter(Boolean).join(' · ')}.`
  }

  // "Deploy now" needs an overdue schedule with neither of the other two obstacles. Cancelling is
  // offered in every case, because it is the way out of a schedule that can’t run any more.
  return (
    <InlineAlert
      tone={overdue || newerVersion || isLocked ? 'warning' : 'info'}
      icon={CalendarClock}
      title={title()}
      actions={
        <StageActionsGuard allow="canDeploy">
          {overdue && !newerVersion && !isLocked && (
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
      {text()}
    </InlineAlert>
  )
}
