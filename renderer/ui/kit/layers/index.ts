export { ConfirmDialog } from './confirm-dialog'
export { Dialog, type DialogProps } from './dialog'
export { MenuPanel } from './floating'
export { wrapFocus } from './focus'
export { FormButtons } from './form-buttons'
export {
  Menu,
  MenuButton,
  MenuItem,
  MenuLabel,
  MenuSeparator,
  Popover,
  RowMenu,
} from './menu'
export { keepEvents, useLayer } from './stack'
