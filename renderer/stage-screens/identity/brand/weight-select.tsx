/** How bold a typeface is set. */
import type { ComponentProps } from 'react'
import { Select } from '../../../ui/kit'

const WEIGHTS = [300, 400, 500, 600, 700, 800, 900]

interface WeightSelectProps extends Omit<ComponentProps<typeof Select>, 'value' | 'onChange'> {
  value: number
  onWeight: (weight: number) => void
}

export const WeightSelect = ({ value, onWeight, ...select }: WeightSelectProps) => (
  <Select {...select} value={value} onChange={event => onWeight(Number(event.target.value))}>
    {/* The present weight is offered, even if it is none of the usual ones. */}
    {(WEIGHTS.includes(value) ? WEIGHTS : [value, ...WEIGHTS]).map(weight => (
      <option key={weight} value={weight}>
        {weight}
      </option>
    ))}
  </Select>
)
