export { registerAppHandlers } from './app-requests'
export { askPerson, type Question } from './question'
export { bringForward, createWindow, showWindow, type WindowSetup, windowInFront } from './window'
