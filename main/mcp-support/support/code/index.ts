// What the session needs of project files: which folders the user can share.

export { localCheckouts } from './checkouts'
