<?xml version="1.0" encoding="UTF-8"?>
<!--
The sheet that turns the documentation's XML into pages. A page lies two folders below it and begins:

    <?xml version="1.0" encoding="UTF-8"?>
    <?xml-stylesheet type="text/xsl" href="../../_vandrel_common.xsl"?>

The root follows at once, because the window reads the title where the root's name first occurs in the file. The search knows
only that title and the text between tags, so whatever else is to be found stands as text and not in an attribute.

Roots
    <vignette name="Title">              vignettes/intro/NAME.kivvig.xml
    <chapter name="Tutorial 1: Title">   tutorials/kiv-tut/NAME.kivtut.xml; its first child may be <openfile name="hello.kivpat"/>
    <vandrelobject name="+">             refpages/kiv-ref/NAME.kivref.xml, with its patcher in help/NAME.kivhelp

Blocks, on any page
    <h2> <h3> <p> <ul> <ol> <li> <pre> <table> <tr> <th> <td>      as in HTML
    <note>                                                         a paragraph that is set apart

Within a text
    <b> <i> <br/>                                                  as in HTML
    <code>set 5</code>                                             a message, or anything else that is typed
    <object>gate</object>   <object page="plus">+</object>         a link to the reference page of a class
    <link page="docintro.kivvig.xml">words</link>                  a link to any page
    <link patcher="hello.kivpat">words</link>                      opens a patcher
    <menu>File</menu>                                              a menu, one of its entries, or a button
    <key command="find">Ctrl+F</key>                               the keys of a command in interfaces/kivinterface.json
    <key>Shift</key>                                               any other key

In a reference page, in this order
    <class>+</class>                                               the name that is typed
    <digest>                                                       its line in interfaces/obj-qlookup.json
    <alias>                                                        each other name of the class
    blocks                                                         what it is for
    <argument><name>count</name> Sentence.</argument>
    <inlet>Sentence.</inlet>   <outlet>Sentence.</outlet>          those of the first such box in the help patcher, from the left
    <message><name>set</name> <takes>number</takes> Sentence.</message>      messages that do the same share one, with a <name> each
    <attribute type="long" default="0"><name>size</name> Sentence.</attribute>
    <seealso>                                                      <object> and <link> elements

tests/docs/pages_test.cpp holds the pages against the classes, and prints each missing element ready to be filled in.
-->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
  <xsl:output method="html" encoding="UTF-8" doctype-system="about:legacy-compat"/>

  <!-- The frame of every page -->

  <xsl:template match="/">
    <html lang="en">
      <head>
        <title><xsl:value-of select="*/@name"/></title>
        <link rel="stylesheet" type="text/css" href="../../_vandrel_common.css"/>
      </head>
      <body>
        <div class="bar">
          <a href="kiv:showdoc/docintro.kivvig.xml">Home</a>
          <a href="kiv:showdoc/kivindex.kivtut.xml">Tutorials and Objects</a>
          <form id="search">
            <input id="query" type="search" placeholder="Search Documentation" aria-label="Search Documentation"/>
          </form>
        </div>
        <div id="results" class="basestyle searchresults" hidden="hidden"/>
        <div id="page" class="basestyle">
          <h1><xsl:value-of select="*/@name"/></h1>
          <xsl:apply-templates select="*"/>
        </div>
        <xsl:call-template name="search-script"/>
      </body>
    </html>
  </xsl:template>

  <xsl:template match="vignette | chapter">
    <xsl:apply-templates/>
  </xsl:template>

  <xsl:template match="openfile">
    <p><a class="button" href="kiv:openfilefront/{@name}/{@name}">Open <xsl:value-of select="@name"/></a></p>
  </xsl:template>

  <!-- Reference pages -->

  <xsl:template match="vandrelobject">
    <p class="digest"><xsl:value-of select="digest"/></p>
    <p><a id="try" class="button">Open a Patcher to Try</a></p>
    <xsl:if test="alias">
      <p>Also written <xsl:apply-templates select="alias"/>.</p>
    </xsl:if>
    <xsl:apply-templates select="h2 | h3 | p | ul | ol | pre | table | note"/>
    <xsl:call-template name="section">
      <xsl:with-param name="title">Arguments</xsl:with-param>
      <xsl:with-param name="rows" select="argument"/>
    </xsl:call-template>
    <xsl:call-template name="section">
      <xsl:with-param name="title">Inlets</xsl:with-param>
      <xsl:with-param name="rows" select="inlet"/>
    </xsl:call-template>
    <xsl:call-template name="section">
      <xsl:with-param name="title">Outlets</xsl:with-param>
      <xsl:with-param name="rows" select="outlet"/>
    </xsl:call-template>
    <xsl:call-template name="section">
      <xsl:with-param name="title">Messages</xsl:with-param>
      <xsl:with-param name="rows" select="message"/>
    </xsl:call-template>
    <xsl:call-template name="section">
      <xsl:with-param name="title">Attributes</xsl:with-param>
      <xsl:with-param name="rows" select="attribute"/>
    </xsl:call-template>
    <xsl:apply-templates select="seealso"/>
  </xsl:template>

  <xsl:template name="section">
    <xsl:param name="title"/>
    <xsl:param name="rows"/>
    <xsl:if test="$rows">
      <h2><xsl:value-of select="$title"/></h2>
      <table class="entries"><xsl:apply-templates select="$rows"/></table>
    </xsl:if>
  </xsl:template>

  <xsl:template match="alias">
    <xsl:if test="position() > 1"> or </xsl:if>
    <code><xsl:value-of select="."/></code>
  </xsl:template>

  <xsl:template match="inlet | outlet">
    <tr>
      <th>
        <xsl:choose>
          <xsl:when test="last() = 1"><xsl:value-of select="name()"/></xsl:when>
          <xsl:when test="position() = 1">left</xsl:when>
          <xsl:when test="position() = last()">right</xsl:when>
          <xsl:when test="last() = 3">middle</xsl:when>
          <xsl:otherwise><xsl:value-of select="concat(name(), ' ', position())"/></xsl:otherwise>
        </xsl:choose>
      </th>
      <td><xsl:apply-templates/></td>
    </tr>
  </xsl:template>

  <xsl:template match="argument | message | attribute">
    <tr>
      <xsl:if test="not(self::argument)">
        <xsl:attribute name="id"><xsl:value-of select="concat(name(), '-', name)"/></xsl:attribute>
      </xsl:if>
      <th>
        <xsl:for-each select="name">
          <xsl:if test="position() > 1">, </xsl:if>
          <b><xsl:value-of select="."/></b>
        </xsl:for-each>
        <xsl:text> </xsl:text>
        <span class="takes"><xsl:value-of select="takes"/><xsl:apply-templates select="@type"/></span>
      </th>
      <td>
        <xsl:apply-templates select="node()[not(self::name or self::takes)]"/>
        <xsl:if test="@default != ''">
          <xsl:text> </xsl:text>
          <span class="default">Default: <code><xsl:value-of select="@default"/></code></span>
        </xsl:if>
      </td>
    </tr>
  </xsl:template>

  <xsl:template match="@type">
    <xsl:choose>
      <xsl:when test=". = 'char' or . = 'long'">int</xsl:when>
      <xsl:when test=". = 'float32' or . = 'float64'">float</xsl:when>
      <xsl:when test=". = 'atom'">any</xsl:when>
      <xsl:otherwise><xsl:value-of select="."/></xsl:otherwise>
    </xsl:choose>
  </xsl:template>

  <xsl:template match="seealso">
    <h2>See also</h2>
    <p>
      <xsl:for-each select="*">
        <xsl:if test="position() > 1">, </xsl:if>
        <xsl:apply-templates select="."/>
      </xsl:for-each>
    </p>
  </xsl:template>

  <!-- Blocks and text -->

  <xsl:template match="h2 | h3 | p | ul | ol | li | pre | table | tr | th | td | b | i | br | code">
    <xsl:element name="{name()}"><xsl:apply-templates/></xsl:element>
  </xsl:template>

  <xsl:template match="note">
    <p class="note"><xsl:apply-templates/></p>
  </xsl:template>

  <xsl:template match="menu">
    <span class="menu"><xsl:apply-templates/></span>
  </xsl:template>

  <xsl:template match="key">
    <kbd><xsl:apply-templates/></kbd>
  </xsl:template>

  <xsl:template match="object">
    <a class="object" href="kiv:showdoc/{(@page | text())[1]}.kivref.xml"><xsl:value-of select="."/></a>
  </xsl:template>

  <xsl:template match="link[@page]">
    <a href="kiv:showdoc/{@page}"><xsl:apply-templates/></a>
  </xsl:template>

  <xsl:template match="link[@patcher]">
    <a href="kiv:openfilefront/{@patcher}/{@patcher}"><xsl:apply-templates/></a>
  </xsl:template>

  <!-- The search. The field hands its text to the program, which writes the results into a file and shows this page again with
       that file's name in the address. What the file holds is only ever inserted as text. -->

  <xsl:template name="search-script">
    <script><![CDATA[
      "use strict";
      const tryout = document.getElementById("try");
      if (tryout) {      // the help patcher has the name of the page
        const file = encodeURIComponent(location.pathname.replace(/.*\/(.*)\.kivref\.xml$/, "$1.kivhelp"));      // decoded twice
        tryout.href = "kiv:openfilefront/" + file + "/" + file;
      }

      const field = document.getElementById("query");
      const groups = { reffile: "Reference Pages", tutorial: "Tutorials", vignette: "Vignettes", helpfile: "Help Patchers" };

      function add(parent, tag, text, className) {
        const element = parent.appendChild(document.createElement(tag));
        element.textContent = text || "";
        element.className = className || "";
        return element;
      }

      // A few words around the first hit. Results are inserted as text, never as markup: this page may send to the program.
      function addExcerpt(parent, text, query) {
        const hit = text.toLowerCase().indexOf(query.toLowerCase());
        const start = hit > 50 ? text.lastIndexOf(" ", hit - 50) + 1 : 0;
        const hitEnd = hit < 0 ? 0 : hit + query.length;
        const end = (text + " ").indexOf(" ", Math.min(Math.max(start + 150, hitEnd), text.length));
        const excerpt = add(parent, "p", (start > 0 ? "... " : "") + text.slice(start, Math.max(hit, 0)));
        add(excerpt, "strong", text.slice(Math.max(hit, 0), hitEnd));
        excerpt.append(text.slice(hitEnd, end) + (end < text.length ? " ..." : ""));
      }

      // A page's text begins with its name and what it is for, so an early hit is a good one.
      function rank(entry, query) {
        const wanted = query.toLowerCase();
        return [entry.name, entry.title].some(name => name.toLowerCase() === wanted) ? -2 : entry.text.toLowerCase().indexOf(wanted);
      }

      function showResults(results, query) {
        const page = document.getElementById("results");
        add(page, "h1", "Search Results");
        if (Object.keys(results).length === 0)
          add(page, "div", "Nothing was found.", "bodytext");
        for (const [role, title] of Object.entries(groups)) {
          const entries = [].concat(results[role] || []);
          if (entries.length === 0)
            continue;
          entries.sort((a, b) => rank(a, query) - rank(b, query));
          add(page, "div", title + " (" + entries.length + ")", "header2");
          const list = add(page, "ul");
          for (const entry of entries) {
            const item = add(list, "li");
            const file = encodeURIComponent(encodeURIComponent(entry.filename));      // a "kiv:" address is decoded twice
            add(item, "a", entry.title).href = role === "helpfile" ? "kiv:openfilefront/" + file + "/" + file : "kiv:showdoc/" + file;
            if (entry.text)
              addExcerpt(item, entry.text, query);
          }
        }
        page.hidden = false;
        document.title = "Search Results";
        document.getElementById("page").hidden = true;
      }

      document.getElementById("search").addEventListener("submit", event => {
        event.preventDefault();
        if (field.value.trim())
          location.href = "kiv:db.refwindowsearch/" + encodeURIComponent(field.value.trim());
      });

      const asked = new URLSearchParams(location.search);
      if (asked.has("search_results")) {
        field.value = asked.get("query") || "";
        const request = new XMLHttpRequest();
        request.onload = () => showResults(JSON.parse(request.responseText).results, field.value);
        request.open("GET", asked.get("search_results").split("/").map(encodeURIComponent).join("/"));
        request.send();
      }
    ]]></script>
  </xsl:template>
</xsl:stylesheet>
