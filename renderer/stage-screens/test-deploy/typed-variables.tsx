/** Fields for variables that only the user can set. What is typed is saved to the setup, and isn’t kept on the screen. */
import { type FormEvent, useState } from 'react'
import type { Failure } from '../../../main/core/result'
import { Button, Input } from '../../ui/kit'
import { StageActionsGuard } from '../../ui/session'
import type { LoadedStage08 } from './use-stage08'

interface FieldOptions {
  placeholder: string
  disabled?: boolean
}

/** `names` are the variables whose fields are shown: only they are saved. */
export function useTypedVariables(handle: LoadedStage08, names: readonly string[], onSaved: () => void) {
  const [values, setValues] = useState<Record<string, string>>({})
  const [refusal, setRefusal] = useState<Failure | null>(null)
  const filledIn = Object.fromEntries(names.flatMap(name => (values[name] ? [[name, values[name]]] : [])))

  async function save(event: FormEvent) {
    event.preventDefault()
    setRefusal(null)
    const newRefusal = await handle.agentSetVariables(filledIn)
    if (newRefusal) return setRefusal(newRefusal)
    setValues({})
    onSaved()
  }

  return {
    error: refusal?.message ?? null,
    /** For the form's `onSubmit`. */
    save,
    fieldFor: (name: string, { placeholder, disabled = false }: FieldOptions) => (
      <Input
        aria-label={name}
        type="password"
        disabled={disabled}
        mono
        autoComplete="off"
        spellCheck={false}
        placeholder={placeholder}
        value={values[name] ?? ''}
        onChange={event => setValues({ ...values, [name]: event.target.value })}
      />
    ),
    saveButton: (
      <StageActionsGuard allow="canDeploy">
        <Button type="submit" size="sm" disabled={handle.isUnavailable || !Object.keys(filledIn).length}>
          Save to setup
        </Button>
      </StageActionsGuard>
    ),
  }
}
