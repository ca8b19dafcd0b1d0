import { useEffect, useState } from 'react';
import { useLatest } from '../../../base/hooks/use-latest';
import type { Sample } from './samples';

export interface Sampling {
  fetchUsage(): Promise<number>;
  label: string;
  updateInterval: number;
  /** Drops the samples that have become too old. */
  trim(samples: Sample[]): Sample[];
}

/** One sample at once and one at each interval, oldest first. A failed one is skipped. */
export function useSamples({ fetchUsage, label, updateInterval, trim }: Sampling): Sample[] {
  const [samples, setSamples] = useState<Sample[]>([]);
  const latestTrim = useLatest(trim);

  useEffect(() => {
    async function takeSample(): Promise<void> {
      try {
        const value = await fetchUsage();
        const sample = { time: Date.now(), value };
        setSamples((before) => latestTrim.current([...before, sample]));
      } catch (error) {
        console.error(`Error fetching ${label} usage:`, error);
      }
    }

    void takeSample();
    const timer = setInterval(takeSample, updateInterval);
    return () => clearInterval(timer);
  }, [fetchUsage, label, updateInterval, latestTrim]);

  return samples;
}
