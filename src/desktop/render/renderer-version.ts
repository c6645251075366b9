/** What plans and render tasks remember of the renderer that they were made for. */
export const RENDERER = { name: 'lanyin-renderer', version: '1.0.0' } as const
