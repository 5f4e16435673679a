/** The component kit: everything that pages and layout are made of. */
export { default as ActionCard } from './ActionCard.vue';
export { default as Badge } from './Badge.vue';
export { default as BarChart } from './BarChart.vue';
export { default as Breadcrumbs } from './Breadcrumbs.vue';
export { default as Button } from './Button.vue';
export { default as Card } from './Card.vue';
export { default as Checkbox } from './Checkbox.vue';
export { default as DataTable } from './DataTable.vue';
export { default as DoughnutChart } from './DoughnutChart.vue';
export { default as DropZone } from './DropZone.vue';
export { default as EmptyState } from './EmptyState.vue';
export { default as ErrorState } from './ErrorState.vue';
export { default as Expander } from './Expander.vue';
export { default as Field } from './Field.vue';
export { default as Filter } from './Filter.vue';
export { default as Filters } from './Filters.vue';
export { default as Icon } from './Icon.vue';
export { default as LineChart } from './LineChart.vue';
export { default as LoadArea } from './LoadArea.vue';
export { default as LoadingState } from './LoadingState.vue';
export { default as Logo } from './Logo.vue';
export { default as Menu } from './Menu.vue';
export { default as MenuItem } from './MenuItem.vue';
export { default as Modal } from './Modal.vue';
export { default as Notice } from './Notice.vue';
export { default as NumberInput } from './NumberInput.vue';
export { default as Overlays } from './Overlays.vue';
export { default as PageHeader } from './PageHeader.vue';
export { default as Pagination } from './Pagination.vue';
export { default as Popover } from './Popover.vue';
export { default as ProgressBar } from './ProgressBar.vue';
export { default as ProgressRing } from './ProgressRing.vue';
export { default as RadioGroup } from './RadioGroup.vue';
export { default as SearchableSelect } from './SearchableSelect.vue';
export { default as SearchInput } from './SearchInput.vue';
export { default as Select } from './Select.vue';
export { default as Skeleton } from './Skeleton.vue';
export { default as Stat } from './Stat.vue';
export { default as Stats } from './Stats.vue';
export { default as Steps } from './Steps.vue';
export { default as Suggestions } from './Suggestions.vue';
export { default as Tabs } from './Tabs.vue';
export { default as TextInput } from './TextInput.vue';
export { default as Tooltip } from './Tooltip.vue';

export { confirm, type Question } from './logic/confirm.ts';
export { apiErrorText } from './logic/errors.ts';
export {
  countRo,
  formatAmountRo,
  formatDateRo,
  formatDateTimeRo,
  formatNumberRo,
  formatPercentRo,
  readDateTime,
} from './logic/format.ts';
export { useLatest } from './logic/latest.ts';
export { useLoad, type Load } from './logic/load.ts';
export { useMatches } from './logic/matches.ts';
export { useMedia } from './logic/media.ts';
export { usePrinting } from './logic/printing.ts';
export type { Option } from './logic/options.ts';
export { usePagedLoad, type PagedLoad } from './logic/pagedLoad.ts';
export { keepPlace, keptPlace, whenLongEnough } from './logic/place.ts';
export { riskWords, statusSigns, statusWords } from './logic/status.ts';
export type { Step } from './logic/steps.ts';
export type { Column, RowKey, RowLook, Sort } from './logic/table.ts';
export type { Tab } from './logic/tabs.ts';
export { useToast } from './logic/toast.ts';
