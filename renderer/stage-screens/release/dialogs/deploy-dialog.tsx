/** The dialog that sends the tested version to production. It shows what that changes, and asks for the word. */
import { Rocket } from 'lucide-react'
import { useState } from 'react'
import { ROLLBACK_DAYS } from '../../../../main/core/bridge/release'
import type { DeployRoute } from '../../../../main/deploy/records'
import type { Stage10View } from '../../../../main/stages/release/records'
import { ActionDialog } from '../../common'
import type { LoadedStage10 } from '../use-stage10'
import { nextVersionInFull, nextVersionName } from '../words'
import { Changes, changesOf } from './changes'
import { ConfirmField, useConfirmation } from './confirmation'
import styles from './dialogs.module.css'
import { defaultOptions, Options } from './options'

export interface ReleaseDialogProps {
  handle: LoadedStage10
  onClose: () => void
}

const SWITCH_NOTE: Record<DeployRoute, string> = {
  docker: 'the new version starts next to the live one',
  vercel: 'Vercel builds the new version next to the live one, and the name moves once it answers',
  github_actions:
    'GitHub Actions runs the production workflow on this commit, and the name points at the URL it published once it answers',
}

/** Why the live version has to stop before the new one starts. */
export const STOPS_FIRST = {
  ports:
    'With fixed ports the live container stops while the new one starts on the same ports; if it fails, the live one starts again.',
  data: 'The live version has the stored data for itself, so it stops while the new one starts; if that fails, the live one starts again.',
}

/** All that the user confirms with the word when they release the tested version. */
export const releaseOf = (state: Stage10View) => ({
  mark: state.approves?.mark ?? '',
  version: state.image?.version ?? '—',
  host: state.production.hostname,
  image: imageFromElsewhere(state),
  ...changesOf(state),
})

export function DeployDialog({ handle, onClose }: ReleaseDialogProps) {
  const { channel, summary, draftingNotes } = handle.state
  const [options, setOptions] = useState(() => defaultOptions(channel))
  const { shown, isWordTyped, confirm, field } = useConfirmation(releaseOf(handle.state))
  const host = shown.host ?? 'production'
  // While the notes are drafted, their version number may still appear. The dialog’s title must not change then.
  const name = draftingNotes ? shown.version : nextVersionName(handle.state, shown.version)
  const fullName = draftingNotes ? shown.version : nextVersionInFull(handle.state, shown.version)
  return (
    <ActionDialog
      title={`Deploy ${name} to production?`}
      subtitle={
        shown.live
          ? `${host} will switch from ${shown.live} to ${fullName}${switchNote(handle.state)}`
          : `${host} goes live with ${fullName}. Nothing is exposed until it answers.`
      }
      width={520}
      needsServices
      labels={['Deploy to production', 'Starting…']}
      icon={Rocket}
      footerNote={`One-click rollback for ${ROLLBACK_DAYS} days.`}
      disabled={!isWordTyped}
      run={() => confirm((word, mark) => handle.deploy(word, options, mark))}
      onClose={onClose}
    >
      <Summary summary={summary} />
      {shown.image && (
        <p className={styles.image}>
          The image comes from a registry: <code>{shown.image}</code>
        </p>
      )}
      <Changes {...shown} />
      <Options state={handle.state} value={options} onChange={setOptions} />
      <ConfirmField {...field} />
    </ActionDialog>
  )
}

/** The name of an image that wasn’t built from the repository: its version alone doesn’t tell what it is. Null otherwise. */
const imageFromElsewhere = ({ route, image }: Stage10View): string | null =>
  route === 'docker' && image && !image.name.endsWith(`:${image.version}`) ? image.name : null

function switchNote({ route, stopsFirst }: Stage10View): string {
  return stopsFirst ? `. ${STOPS_FIRST[stopsFirst]}` : `; the switch is zero-downtime: ${SWITCH_NOTE[route]}.`
}

function Summary({ summary }: Pick<Stage10View, 'summary'>) {
  const counts = [
    { count: summary.features, one: 'feature', many: 'features' },
    { count: summary.phases, one: 'phase', many: 'phases' },
    { count: summary.migrations, one: 'migration', many: 'migrations' },
    { count: summary.scenariosPassed, one: 'scenario passed', many: 'scenarios passed' },
  ]
  return (
    <fieldset aria-label="Release summary" className={styles.summary}>
      {counts.map(({ count, one, many }) => (
        <span key={one}>
          <strong>{count}</strong> {count === 1 ? one : many}
        </span>
      ))}
    </fieldset>
  )
}
