// The window's large libraries, as a script of their own. The browser keeps no compiled code of local
// files, so it compiles the window at each start, and it does so with both scripts at once.

/** None that is an ES module with a default export: that would arrive as a member of the export. */
const LARGE = /^(@floating-ui|@lexical|bootstrap|lexical|react|react-dom|sortablejs)(\/|$)/;

/** Leaves these libraries out of a bundle, and adds to `names` what it imports of them. */
export function leaveOutLibraries(names) {
  return {
    name: 'leave-out-libraries',
    setup(host) {
      host.onResolve({ filter: LARGE }, ({ path, kind }) => {
        if (kind === 'import-rule' || kind === 'url-token') return undefined; // of a style sheet
        names.add(path);
        return { path, namespace: 'library' };
      });
      host.onLoad({ filter: /./, namespace: 'library' }, ({ path }) => ({
        contents: `module.exports = libraries[${JSON.stringify(path)}]();`,
      }));
    },
  };
}

/** Each is evaluated where the bundle first asks for it. No package's screen can swap one. */
export function librariesSource(names) {
  const members = [...names]
    .map((name) => JSON.stringify(name))
    .map((name) => `${name}: () => require(${name})`);
  return `Object.defineProperty(window, 'libraries', { value: Object.freeze({ ${members} }) });`;
}
