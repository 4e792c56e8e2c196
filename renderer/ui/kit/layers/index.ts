export { ConfirmDialog, type ConfirmDialogProps } from './confirm-dialog'
export { Dialog, type DialogProps } from './dialog'
export { Floating, type FloatingProps, MenuPanel, type MenuPanelProps } from './floating'
export { wrapFocus } from './focus'
export { FormButtons } from './form-buttons'
export {
  Menu,
  MenuButton,
  type MenuButtonProps,
  MenuItem,
  type MenuItemProps,
  MenuLabel,
  MenuSeparator,
  Popover,
  RowMenu,
} from './menu'
export { keepEvents, useLayer } from './stack'
