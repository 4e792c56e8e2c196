/** The part of a confirmation that tells how a release changes production’s setup, and warns of the test environment’s data. */
import type { Stage10View } from '../../../../main/stages/release/records'
import { InlineAlert } from '../../../ui/kit'
import { nameOf } from '../words'
import styles from './dialogs.module.css'

interface ChangesProps {
  /** A text for each change. Null when it isn’t known what the live version was started with. */
  changed: readonly string[] | null
  /** Names of production’s variables that lead to data stores of the test environment. */
  testStores: readonly string[]
  /** The name of the live version. Null when nothing is live. */
  live: string | null
}

export const changesOf = ({ differences, production, releases }: Stage10View): ChangesProps => ({
  changed: differences?.changed ?? null,
  testStores: differences?.testStores ?? [],
  live: production.live && nameOf({ releases }, production.live.version),
})

export const Changes = ({ changed, testStores, live }: ChangesProps) => (
  <>
    {testStores.length > 0 && (
      <InlineAlert tone="danger" title="Production would use the test environment’s data">
        <code>{testStores.join(', ')}</code>{' '}
        {testStores.length === 1 ? 'leads to one of its data stores' : 'lead to its data stores'}. Set
        production’s own in the production setup.
      </InlineAlert>
    )}
    {live !== null && (
      <section aria-label="What changes in the setup" className={styles.changes}>
        <h3>Setup compared with {live}</h3>
        <p>
          {changed === null
            ? `Plovin can’t tell what ${live} was started with.`
            : changed.join(' · ') || 'Nothing changes.'}
        </p>
      </section>
    )}
  </>
)
