// What reading and searching the public web answers.

export interface WebPageFetchResult {
  /** Of the page that was read, after redirects. */
  url: string;
  title: string;
  /** To other pages of the same site, if it has any: the first ones, each by its path. */
  links?: WebPageLink[];
  contentType: string;
  fetchedAt: string;
  content: string;
  /** There may be more. */
  truncated: boolean;
}

export interface WebPageLink {
  text: string;
  path: string;
}

export interface WebSearchResult {
  title: string;
  url: string;
  snippet: string;
  publishedAt?: string;
}

export interface WebSearchResponse {
  source: 'bing-rss';
  query: string;
  searchedAt: string;
  results: WebSearchResult[];
}
