/** Variables that only the user can set. What is typed goes to the setup, and nothing of it is kept here. */
import { type FormEvent, useState } from 'react'
import type { Failure } from '../../../main/core/result'
import { Button, Input } from '../../ui/kit'
import { StageActionsGuard } from '../../ui/session'
import type { LoadedStage08 } from './use-stage08'

/** `names`: those that are asked for now. */
export function useTypedVariables(handle: LoadedStage08, names: readonly string[], onSaved: () => void) {
  const [values, setValues] = useState<Record<string, string>>({})
  const [refusal, setRefusal] = useState<Failure | null>(null)
  const typed = Object.fromEntries(names.flatMap(name => (values[name] ? [[name, values[name]]] : [])))
  return {
    error: refusal?.message ?? null,
    async save(event: FormEvent) {
      event.preventDefault()
      setRefusal(null)
      const refused = await handle.agentSetVariables(typed)
      if (refused) return setRefusal(refused)
      setValues({})
      onSaved()
    },
    input: (name: string, placeholder: string, disabled = false) => (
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
        <Button type="submit" size="sm" disabled={handle.isUnavailable || !Object.keys(typed).length}>
          Save to setup
        </Button>
      </StageActionsGuard>
    ),
  }
}
