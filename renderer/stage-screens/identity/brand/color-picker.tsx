/** A swatch that opens the system’s color picker. */
import type { ComponentProps } from 'react'
import { cx } from '../../../ui/kit'
import styles from './color-picker.module.css'

/**
 * Wraps the browser’s color input, which works in lower case, so that callers give and get hex
 * colors in capitals.
 */
interface ColorPickerProps extends Omit<ComponentProps<'input'>, 'type' | 'value' | 'onChange'> {
  /** "#0F7287" */
  value: string
  onPick: (hex: string) => void
}

/**
 * The caller’s props are spread first, so they can’t replace the type, value or handler set after
 * them.
 */
export const ColorPicker = ({ value, onPick, className, ...input }: ColorPickerProps) => (
  <input
    {...input}
    type="color"
    value={value.toLowerCase()}
    className={cx(styles.swatch, className)}
    onChange={event => onPick(event.target.value.toUpperCase())}
  />
)
