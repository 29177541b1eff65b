/**
 * Puts the styles of the kit, `pages/ui`, into a layer of their own, below all others. What a page says about a
 * button then counts, in whatever order the files of a build arrive.
 * @returns {import('postcss').Plugin}
 */
export function kitLayer() {
  return {
    postcssPlugin: 'kit-layer',
    OnceExit(root, { AtRule }) {
      if (!/\/pages\/ui\/[^/]+\.module\.css$/.test(root.source?.input.file ?? '')) return;
      const layer = new AtRule({ name: 'layer', params: 'kit', nodes: [] });
      layer.append(root.nodes);
      root.append(layer);
    },
  };
}
