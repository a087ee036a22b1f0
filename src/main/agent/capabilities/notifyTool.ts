/** How the agent reaches a user who is away from the computer. Other tools name this one to the model. */
export const NOTIFY_USER_TOOL = 'notify_user'
