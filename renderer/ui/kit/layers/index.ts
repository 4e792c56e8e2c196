export { Dialog, type DialogProps } from './dialog'
export { Floating, type FloatingProps, MenuPanel, type MenuPanelProps } from './floating'
export { Menu, MenuItem, type MenuItemProps, MenuLabel, MenuSeparator, Popover } from './menu'
export { keepEvents, useLayer } from './stack'
