// What the driver calls. Each takes one argument, and reports facts: the deadlines and the words are the driver's.

const api = {
  ...{ possibleHosts, takeRoots, takeListeners, takeOwner },
  ...{ who, list, listOne, find, identify },
  ...{ ready, hoverSpot, frameBox, reachFrame, guard, unguard, frameCloser, leavePopup },
  ...{ prepareFill, chooseOption, setValue, sliderValue, focus, keepsFocus, selectOldText, beginTyping, readBack },
  ...{ commitNumber },
  ...{ isOpen, opened, pressedByKey, fileInput, entries, scrollEntries, calendarStep },
  ...{ beginWatch, quietFor, heard, hasNews, awaitsSuggestions, endWatch, loading, blank, present },
  ...{ texts, preview, about, go, links, fields, otherSites, scrollers, scroll, textInView, fetchBytes },
  ...{ drawMarks, clearMarks, mediaElements, controlMedia },
};
