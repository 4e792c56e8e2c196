/** Sends the tested version to production, once its user has seen what that changes and typed the word. */
import { Rocket } from 'lucide-react'
import { useState } from 'react'
import { ROLLBACK_DAYS } from '../../../../main/core/bridge/release'
import type { DeployRoute } from '../../../../main/deploy/records'
import type { Stage10View } from '../../../../main/stages/release/records'
import { ActionDialog } from '../../common'
import type { LoadedStage10 } from '../use-stage10'
import { nextInFull, nextName } from '../words'
import { Changes, changesOf } from './changes'
import { ConfirmField, useConfirmation } from './confirmation'
import styles from './dialogs.module.css'
import { defaultOptions, Options } from './options'

export interface ReleaseDialogProps {
  handle: LoadedStage10
  onClose: () => void
}

const SWITCH: Record<DeployRoute, string> = {
  docker: 'the new version starts next to the live one',
  vercel: 'Vercel builds the new version next to the live one, and the name moves once it answers',
  github_actions:
    'GitHub Actions runs the production workflow on this commit, and the name points at the URL it published once it answers',
}

export const STOPS_FIRST = {
  ports:
    'With fixed ports the live container stops while the new one starts on the same ports; if it fails, the live one starts again.',
  data: 'The live version has the stored data for itself, so it stops while the new one starts; if that fails, the live one starts again.',
}

/** All that a word for the tested version is typed for. */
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
  const { shown, isGiven, give, field } = useConfirmation(releaseOf(handle.state))
  const host = shown.host ?? 'production'
  // The notes may be finished while the word is typed: that changes nothing of what goes out.
  const [name, inFull] = draftingNotes
    ? [shown.version, shown.version]
    : [nextName(handle.state, shown.version), nextInFull(handle.state, shown.version)]
  return (
    <ActionDialog
      title={`Deploy ${name} to production?`}
      subtitle={
        shown.live
          ? `${host} will switch from ${shown.live} to ${inFull}${howOf(handle.state)}`
          : `${host} goes live with ${inFull}. Nothing is exposed until it answers.`
      }
      width={520}
      needsServices
      labels={['Deploy to production', 'Starting…']}
      icon={Rocket}
      footerNote={`One-click rollback for ${ROLLBACK_DAYS} days.`}
      disabled={!isGiven}
      run={() => give((word, mark) => handle.deploy(word, options, mark))}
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

/** One that wasn't built from the repository has to be seen: its version says nothing of it. */
const imageFromElsewhere = ({ route, image }: Stage10View): string | null =>
  route === 'docker' && image && !image.name.endsWith(`:${image.version}`) ? image.name : null

function howOf({ route, stopsFirst }: Stage10View): string {
  return stopsFirst ? `. ${STOPS_FIRST[stopsFirst]}` : `; the switch is zero-downtime: ${SWITCH[route]}.`
}

const Summary = ({ summary }: Pick<Stage10View, 'summary'>) => (
  <fieldset aria-label="Release summary" className={styles.summary}>
    {(
      [
        [summary.features, 'feature', 'features'],
        [summary.phases, 'phase', 'phases'],
        [summary.migrations, 'migration', 'migrations'],
        [summary.scenariosPassed, 'scenario passed', 'scenarios passed'],
      ] as const
    ).map(([count, one, many]) => (
      <span key={one}>
        <strong>{count}</strong> {count === 1 ? one : many}
      </span>
    ))}
  </fieldset>
)
