// Further esbuild options for the bundle of src/routes.ts, such as `loader: { '.svg': 'dataurl' }`.
// React, zod and Orvel's own modules are never bundled: the window has them.
export default {};
