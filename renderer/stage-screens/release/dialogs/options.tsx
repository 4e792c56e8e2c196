/** The checkboxes in a release’s dialog: whether notes are posted, production is validated, and the old container is kept. */
import type { ReleaseOptions } from '../../../../main/deploy/records'
import type { Stage10View } from '../../../../main/stages/release/records'
import { Checkbox } from '../../../ui/kit'
import styles from './dialogs.module.css'

/**
 * With each option required, `value[name]` is a boolean and the checkboxes stay controlled.
 */
type Options10 = Required<ReleaseOptions>

/**
 * Notes are preselected only if there is a channel to post to. The deploy dialog calls this once,
 * as its initial state, so a channel that appears while it is open doesn't tick the box.
 */
export const defaultOptions = (channel: string | null): Options10 => ({
  postReleaseNotes: channel !== null,
  runFullValidation: true,
  keepOldContainer24h: false,
})

/**
 * The redeploy dialog starts from these and hides the notes checkbox, so `postReleaseNotes` stays
 * false up to the request.
 */
export const NO_OPTIONS: Options10 = {
  postReleaseNotes: false,
  runFullValidation: false,
  keepOldContainer24h: false,
}

interface OptionsProps {
  state: Pick<Stage10View, 'channel' | 'route' | 'production' | 'stopsFirst'>
  value: Options10
  onChange: (options: Options10) => void
  /** A redeploy brings nothing new, so it has no notes to post. */
  notes?: boolean
}

export function Options({ state, value, onChange, notes = true }: OptionsProps) {
  const { channel, route, production, stopsFirst } = state
  // False when nothing is live, and also when the live version has to stop first: with
  // `stopsFirst` 'data' it doesn't run beside the new one, so the text about its background jobs
  // is left out.
  const isLiveVersionKept = production.live !== null && !stopsFirst
  const checkboxProps = (name: keyof Options10) => ({
    checked: value[name],
    // Passes on a copy with one option flipped. The dialog owns the state, and the other options
    // keep their values.
    onChange: () => onChange({ ...value, [name]: !value[name] }),
  })
  return (
    <fieldset aria-label="Release options" className={styles.options}>
      {notes &&
        (channel ? (
          <Checkbox label={`Post release notes to ${channel}`} {...checkboxProps('postReleaseNotes')} />
        ) : (
          <Checkbox
            label="Post release notes"
            description="Connect Slack and pick its channel in Integrations → Slack to post them."
            disabled
            checked={false}
            readOnly
          />
        ))}
      <Checkbox
        label="Run the full validation suite against production after the switch"
        {...checkboxProps('runFullValidation')}
      />
      {route === 'docker' && (
        <Checkbox
          label="Keep the old container running for 24 h instead of 1 h"
          description={
            isLiveVersionKept
              ? 'Its background jobs go on for that time, beside the new version’s.'
              : undefined
          }
          {...checkboxProps('keepOldContainer24h')}
        />
      )}
    </fieldset>
  )
}
