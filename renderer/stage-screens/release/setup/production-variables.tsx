/** The field for variables that only production has. Stored ones are listed by name; their values are never shown. */
import { X } from 'lucide-react'
import type { ReactNode } from 'react'
import type { Stage10View } from '../../../../main/stages/release/records'
import { counted, OS } from '../../../ui/format'
import { Button, Field, Textarea } from '../../../ui/kit'
import styles from './setup.module.css'

/**
 * The dialog holds all that can change here: `removed` and `value` come in, and each edit goes out
 * through a callback.
 */
interface ProductionVariablesProps {
  view: Stage10View['variables']
  /** Names of stored variables that will be taken away when the dialog is saved. */
  removed: readonly string[]
  /**
   * Called with one name at a time. It only marks the name: the stored variable stays until the
   * dialog is saved.
   */
  onRemove: (name: string) => void
  /** New variables, each as a line "NAME=value". */
  value: string
  /**
   * Gets the whole text of the field, not just the line that was changed.
   */
  onChange: (lines: string) => void
  /** Tells where the variables are written to. */
  note: ReactNode
}

/**
 * Stored variables and new lines are kept apart: the list can only take names away, and the text
 * field only adds or replaces. That is how the field works without ever being given a stored
 * value.
 */
export function ProductionVariables(props: ProductionVariablesProps) {
  const { view, removed, onRemove, value, onChange, note } = props
  // Names marked for removal vanish from the list at once, though they are still stored. With A
  // and B stored and A removed, only B is listed.
  const ownNames = view?.own.filter(name => !removed.includes(name)) ?? []
  // Without a view both lists are empty, which hides the whole part about the test environment.
  const { inherited = [], changes = [] } = view ?? {}
  // The note may speak of "the ones above" only if a list is shown, so it follows the same names,
  // without the removed ones.
  const addedTo = ownNames.length ? 'the ones above (a name already set takes the new value)' : 'production’s'
  // The text field grows with its lines between 3 and 8 rows: one line gives 3, five give 5,
  // twenty give 8. The inherited variables are only told about here, with no button to change
  // them; `changes` lists how they are adapted, and without any they are said to go over as they
  // are.
  return (
    <div className={styles.variables}>
      <Field
        label="Production variables"
        note={`KEY=VALUE per line, added to ${addedTo} and kept encrypted (${OS.keychain}). A name set here wins over the test environment’s — a production database, a production OAuth client. ${note}`}
      >
        {ownNames.length > 0 && (
          <ul aria-label="Production variables set" className={styles.names}>
            {ownNames.map(name => (
              <li key={name}>
                <code>{name}</code>
                <Button
                  size="sm"
                  variant="ghost"
                  icon={X}
                  aria-label={`Remove ${name}`}
                  onClick={() => onRemove(name)}
                />
              </li>
            ))}
          </ul>
        )}
        <Textarea
          mono
          rows={Math.min(8, Math.max(3, value.split('\n').length))}
          placeholder={'DATABASE_URL=mongodb://…/app-prod\nPLOVIN_OAUTH_CLIENT_ID=…'}
          autoComplete="off"
          spellCheck={false}
          value={value}
          onChange={event => onChange(event.target.value)}
        />
      </Field>
      {inherited.length > 0 && (
        <div className={styles.inherited}>
          Also from the test environment: {counted(inherited.length, 'variable')}
          {changes.length ? ', adapted:' : ', as they are.'}
          {changes.length > 0 && (
            <ul aria-label="How the test environment’s variables are adapted">
              {changes.map(change => (
                <li key={change}>{change}</li>
              ))}
            </ul>
          )}
        </div>
      )}
    </div>
  )
}
