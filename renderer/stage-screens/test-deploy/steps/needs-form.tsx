/** Asks for variables that the product’s example file names, as “.env.example”, and that the setup doesn't have yet. */
import { KeyRound } from 'lucide-react'
import { useState } from 'react'
import type { VariableNeed } from '../../../../main/stages/test-deploy/records'
import { Icon, InlineAlert } from '../../../ui/kit'
import { useTypedVariables } from '../typed-variables'
import type { LoadedStage08 } from '../use-stage08'
import styles from './preflight.module.css'

/** How many variables are asked for here. For the others, the form refers to the setup. */
const MOST_FIELDS = 12

interface NeedsFormProps {
  handle: LoadedStage08
  needs: readonly VariableNeed[]
}

/**
 * Works out which needed variables the setup still lacks and offers a password field for the first
 * of them. Typing and saving are left to useTypedVariables, which runs before the early return
 * because React needs the same hooks in the same order on each render.
 */
export function NeedsForm({ handle, needs }: NeedsFormProps) {
  const [isSaved, setSaved] = useState(false)
  // Without a config there are no keys yet, so each need counts as missing.
  const setKeys = handle.state.config?.envKeys ?? []
  const missing = needs.filter(({ name }) => !setKeys.includes(name))
  // With 15 missing variables, 12 get a field and the note below says “3 more”. Once a saved name
  // appears in envKeys it leaves the list, and a later one moves up into a field.
  const withField = missing.slice(0, MOST_FIELDS)
  // Fields left empty aren't sent. A refusal comes back as `error` and keeps what was typed, while
  // a success clears it and then calls the callback.
  const { error, save, fieldFor, saveButton } = useTypedVariables(
    handle,
    withField.map(({ name }) => name),
    () => setSaved(true),
  )
  if (!missing.length) return null

  return (
    <form className={styles.needs} onSubmit={save}>
      <h4 className={styles.needsTitle}>
        <Icon icon={KeyRound} size={13} />
        Variables only you can set — leave empty the ones the app doesn’t need
      </h4>
      {withField.map(({ name, example }) => (
        <div key={name} className={styles.need}>
          <code title={example === null ? undefined : `.env.example: ${example}`}>{name}</code>
          {fieldFor(name, { placeholder: 'Value (saved encrypted to the setup)' })}
        </div>
      ))}
      {missing.length > MOST_FIELDS && (
        <p className={styles.more}>
          {missing.length - MOST_FIELDS} more: add them under “Variables” in the environment setup.
        </p>
      )}
      {error && <InlineAlert tone="danger">{error}</InlineAlert>}
      <div className={styles.save}>
        {saveButton}
        {isSaved && (
          <span role="status" className={styles.saved}>
            Saved: the next deployment (or retry from step 3) uses them.
          </span>
        )}
      </div>
    </form>
  )
}
