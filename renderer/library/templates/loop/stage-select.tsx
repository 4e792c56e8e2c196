/** A list of stages to pick one from. */
import type { TemplateStage } from '../../../../main/session/records'
import { stageLabel } from '../../../projects/template-model'
import { Select, type SelectProps } from '../../../ui/kit'

interface StageSelectProps extends Omit<SelectProps, 'value' | 'onChange'> {
  /** Those that can be picked. */
  options: readonly TemplateStage[]
  /** All of the template, which give each its number. */
  stages: readonly TemplateStage[]
  value: string | null | undefined
  onPick: (stageId: string) => void
}

/** What was picked earlier and can't be any more is still told, as an error: else the list would show another stage. */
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
