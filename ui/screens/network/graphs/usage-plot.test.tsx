/*
 * Renders the plot to static markup and checks the corners of the filled area.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { renderToStaticMarkup } from 'react-dom/server';
import { UsagePlot } from './usage-plot';

test('the area under the line covers only the time that has been sampled', () => {
  const html = renderToStaticMarkup(
    <UsagePlot
      samples={[
        { time: 800, value: 50 },
        { time: 1000, value: 100 },
      ]}
      startTime={0}
      windowMs={1000}
      color="red"
      gradientId="gradient"
      overlayText=""
      overlayTextColor="red"
    />,
  );
  // Nothing is measured here, so the box is 400 by 80: x = 25 + 0.8 * 365 = 317.
  assert.equal(/<polygon points="([^"]*)"/.exec(html)?.[1], '317,40 390,10 390,70 317,70');
});
