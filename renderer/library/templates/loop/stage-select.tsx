/** A list of stages to pick one from. */
import type { TemplateStage } from '../../../../main/session/records'
import { stageLabel } from '../../../projects/template-model'
import { Select, type SelectProps } from '../../../ui/kit'

interface StageSelectProps extends Omit<SelectProps, 'value' | 'onChange'> {
  /** The stages that can be picked. */
  options: readonly TemplateStage[]
  /** All stages of the template. They give each option its number. */
  stages: readonly TemplateStage[]
  value: string | null | undefined
  onPick: (stageId: string) => void
}

/**
 * A stage that was picked earlier and can't be picked any more is still shown, as an error. Without that, the list would show
 * its first option as if that was picked.
 */
export function StageSelect({ options, stages, value, onPick, ...select }: StageSelectProps) {
  const isOption = options.some(({ id }) => id === value)
  const isStage = stages.some(({ id }) => id === value)
  return (
    <Select
      {...select}
      invalid={!isOption && options.length > 0}
      value={value ?? ''}
      onChange={event => onPick(event.target.value)}
    >
      {!isOption && (
        <option value={value ?? ''} disabled>
          {isStage ? stageLabel(stages, value) : 'Choose a stage'}
        </option>
      )}
      {options.map(({ id }) => (
        <option key={id} value={id}>
          {stageLabel(stages, id)}
        </option>
      ))}
    </Select>
  )
}
