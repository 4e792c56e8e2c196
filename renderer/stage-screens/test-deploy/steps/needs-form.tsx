/** Asks for the variables that the product’s example file names and nobody has set. */
import { KeyRound } from 'lucide-react'
import { useState } from 'react'
import type { VariableNeed } from '../../../../main/stages/test-deploy/records'
import { Icon, InlineAlert } from '../../../ui/kit'
import { useTypedVariables } from '../typed-variables'
import type { LoadedStage08 } from '../use-stage08'
import styles from './preflight.module.css'

const MOST = 12

interface NeedsFormProps {
  handle: LoadedStage08
  needs: readonly VariableNeed[]
}

export function NeedsForm({ handle, needs }: NeedsFormProps) {
  const [saved, setSaved] = useState(false)
  const known = handle.state.config?.envKeys ?? []
  const open = needs.filter(({ name }) => !known.includes(name))
  const asked = open.slice(0, MOST)
  const { error, save, input, saveButton } = useTypedVariables(
    handle,
    asked.map(({ name }) => name),
    () => setSaved(true),
  )
  if (!open.length) return null

  return (
    <form className={styles.needs} onSubmit={save}>
      <h4 className={styles.needsTitle}>
        <Icon icon={KeyRound} size={13} />
        Variables only you can set — leave empty the ones the app doesn’t need
      </h4>
      {asked.map(({ name, example }) => (
        <div key={name} className={styles.need}>
          <code title={example === null ? undefined : `.env.example: ${example}`}>{name}</code>
          {input(name, 'Value (saved encrypted to the setup)')}
        </div>
      ))}
      {open.length > MOST && (
        <p className={styles.more}>
          {open.length - MOST} more: add them under “Variables” in the environment setup.
        </p>
      )}
      {error && <InlineAlert tone="danger">{error}</InlineAlert>}
      <div className={styles.save}>
        {saveButton}
        {saved && (
          <span role="status" className={styles.saved}>
            Saved: the next deployment (or retry from step 3) uses them.
          </span>
        )}
      </div>
    </form>
  )
}
