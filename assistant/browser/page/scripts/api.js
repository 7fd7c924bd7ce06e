// What the driver calls. Each takes one argument, and reports facts: the deadlines and the words are the driver's.

const api = {
  ...{ possibleHosts, takeRoots, takeListeners, takeOwner },
  ...{ who, list, listOne, find, identify },
  ...{ ready, hoverSpot, frameBox, reachFrame, guard, unguard, frameCloser, leavePopup },
  ...{ prepareFill, chooseOption, setValue, focus, keepsFocus, selectOldText, beginTyping, commitNumber, readBack },
  ...{ beginAdding, stepOut, keepsLines, newParagraph, copied, paste },
  ...{ pressedByKey, enterChooses, fileInput, sliderValue, focusSlider },
  ...{ beginChoosing, opened, afterTyping, keepsTyped, afterPick, leftBehind, confirmButton, mayEscape, blankSpot },
  ...{ entries, entriesNamed, showsPicked, scrollEntries, calendarStep, clockCame, clockStep, clockTook, afterTime },
  ...{ dateToType, commitDate, bothEnds, arePartsOfMoment, afterDate, partsToFill, enterPart, afterParts },
  ...{ beginWatch, quietFor, heard, hasNews, awaitsSuggestions, endWatch, loading, blank, present },
  ...{ texts, preview, about, go, links, fields, otherSites, scrollers, scroll, textInView, fetchBytes },
  ...{ noteFill, lookAgain, resume, isTagged },
  ...{ drawMarks, clearMarks, mediaElements, controlMedia },
};
