export { Button, ButtonLink, type ButtonProps } from './button'
export { Checkbox } from './checkbox'
export { Field } from './field'
export {
  Input,
  SearchInput,
  Select,
  type SelectProps,
  Textarea,
  type TextareaProps,
} from './input'
export { RadioCard } from './radio-card'
export { SegmentedControl } from './segmented-control'
export { Switch } from './switch'
export { TextEntry } from './text-entry'
