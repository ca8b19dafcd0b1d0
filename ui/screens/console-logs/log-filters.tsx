/*
 * Draws the bar with two choices and a search field above the logs. It keeps no state: each value
 * comes in through the props and each change goes straight to the matching setter, so the parent
 * decides what a change sets off.
 */
import { type Choice, SelectField } from '../../components/select-field';
import { TextField } from '../../components/text-field';
import { ALL } from './log-query';

export interface LogFiltersProps {
  levelFilter: string;
  setLevelFilter(level: string): void;
  processFilter: string;
  setProcessFilter(process: string): void;
  searchText: string;
  setSearchText(text: string): void;
}

/**
 * The values are the level names as logs carry them, and only the labels are meant for reading:
 * "warn" appears as "Warning". The first entry stands for no restriction.
 */
const LEVELS: Choice<string>[] = [
  { value: ALL, label: 'All Levels' },
  { value: 'error', label: 'Error' },
  { value: 'warn', label: 'Warning' },
  { value: 'info', label: 'Info' },
  { value: 'log', label: 'Log' },
  { value: 'debug', label: 'Debug' },
];
const PROCESSES: Choice<string>[] = [
  { value: ALL, label: 'All Processes' },
  { value: 'host', label: 'Host' },
  { value: 'ui', label: 'UI' },
];

/**
 * On narrow screens the two choices share a row and the search takes the next one. From the `md`
 * width on, all three stand side by side and the search fills the rest.
 */
export function LogFilters(props: LogFiltersProps) {
  return (
    <search className="row g-2 px-3 pt-1 border-bottom">
      <div className="col-6 col-md-3 col-xl-2">
        <SelectField
          label="Level"
          choices={LEVELS}
          value={props.levelFilter}
          onChoose={props.setLevelFilter}
          isSmall
        />
      </div>
      <div className="col-6 col-md-3 col-xl-2">
        <SelectField
          label="Process"
          choices={PROCESSES}
          value={props.processFilter}
          onChoose={props.setProcessFilter}
          isSmall
        />
      </div>
      <div className="col-12 col-md">
        <TextField
          label="Search"
          type="search"
          className="form-control form-control-sm"
          placeholder="Search log messages..."
          value={props.searchText}
          onText={props.setSearchText}
        />
      </div>
    </search>
  );
}
