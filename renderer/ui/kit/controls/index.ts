export { Button, ButtonLink, type ButtonLinkProps, type ButtonProps } from './button'
export { Checkbox, type CheckboxProps } from './checkbox'
export { Field, type FieldProps } from './field'
export {
  Input,
  type InputProps,
  SearchInput,
  type SearchInputProps,
  Select,
  type SelectProps,
  Textarea,
  type TextareaProps,
} from './input'
export { RadioCard, type RadioCardProps } from './radio-card'
export { type Segment, SegmentedControl, type SegmentedControlProps } from './segmented-control'
export { Switch, type SwitchProps } from './switch'
export { TextEntry } from './text-entry'
